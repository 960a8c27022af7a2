/** The Home page: today's timeline, the cards about the day and the learned profile. */
export { HomePage } from './HomePage.tsx';
