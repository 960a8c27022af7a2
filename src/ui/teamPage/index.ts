/**
 * The Team page with a member's week and the client reports, loaded on demand. What the Team tab of the settings
 * uses too belongs in `teams`.
 */
export { TeamPage } from './TeamPage.tsx';
