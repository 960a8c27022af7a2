import { messageOf } from './messageOf.ts';

/** How something ended. `error` is a code, or the words of whatever failed. */
export type Outcome<Details = unknown> = ({ success: true } & Details) | { success: false; error: string };

/** Takes a code or whatever was thrown. */
export function failed(error: unknown): { success: false; error: string } {
  return { success: false, error: messageOf(error) };
}
