/**
 * The morning's mail about the day before: what it holds, and its staging at the backend, which words and sends it.
 */

export { DailyEmailSender } from './dailyEmailSender.ts';
