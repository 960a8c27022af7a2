import type { ManagedTeam } from '../../bridge/channels/teams.ts';

/** Whether this computer can read a team that the person manages, and if not, why. */
export function managerView({
  status,
  keyState,
}: ManagedTeam): 'reading' | 'no_keychain' | 'waiting' | 'not_set_up' {
  if (status === 'active' && (keyState === 'ok' || keyState === 'stored')) return 'reading';
  if (keyState === 'keychain_unavailable') return 'no_keychain';
  return status === 'accepted' && keyState === 'pending' ? 'waiting' : 'not_set_up';
}

export const ownerOf = ({ owner_email }: ManagedTeam): string => owner_email ?? 'the team owner';
