import { captureEvent } from '../analytics/index.ts';

/** Parts of the team settings that a checklist can lead to. */
export const TEAM_SECTION_IDS = { header: 'team-header', context: 'team-context' } as const;

/** Brings a part of the team settings into view, ready to be worked with. */
export function scrollToTeamSection(id: string): void {
  const section = document.getElementById(id);
  if (!section) return;
  section.scrollIntoView({ behavior: 'smooth', block: 'center' });
  section.querySelector<HTMLElement>('textarea, button.bg-accent-fill')?.focus({ preventScroll: true });
}

/** Reports a team operation once it has an answer; `action` in snake_case. */
export const captureTeamsAction = (action: string, success: boolean): void =>
  captureEvent('teams_action', { action, success });
