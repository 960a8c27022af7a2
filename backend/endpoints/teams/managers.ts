import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { Backend, Caller } from '../../backend.ts';
import { isAddress, type Manager, PublicKey, refuse, TeamArgs, type TeamTables } from './tables.ts';

const ManagerArgs = z.object({ p_manager_id: z.string() });
/** A sealed box with a key of 32 bytes, in Base64. */
const WrappedKey = z.base64().length(108);

/** A manager's way from the invitation to the team's key, which passes through here sealed. */
export function managerEndpoints({ procedure, edgeFunction, mail }: Backend, tables: TeamTables): void {
  const { one, run, nowIso, asOwner } = tables;

  const managerOfOwnTeam = (caller: Caller, id: string) =>
    one<Manager>(
      'SELECT m.* FROM team_managers m JOIN teams t ON t.id = m.team_id WHERE m.id = ? AND t.owner_id = ?',
      id,
      caller.id,
    ) ?? refuse('manager_not_found');

  function invite(caller: Caller, teamId: string, address: string) {
    const [id, email] = [randomUUID(), address.trim().toLowerCase()];
    if (!isAddress(email)) refuse('bad_email');
    if (email === caller.email.toLowerCase()) refuse('own_email');
    const sql =
      "INSERT OR IGNORE INTO team_managers (id, team_id, email, status) VALUES (?, ?, ?, 'invited')";
    return run(sql, id, teamId, email) > 0 ? { manager_id: id } : refuse('already_invited');
  }

  procedure('invite_manager', TeamArgs.extend({ p_email: z.string() }), (caller, args) =>
    invite(caller, asOwner(caller, args.p_team_id).id, args.p_email),
  );

  procedure('invite_member_as_manager', TeamArgs.extend({ p_member_user_id: z.string() }), (caller, args) => {
    const { id } = asOwner(caller, args.p_team_id);
    return invite(caller, id, tables.member(id, args.p_member_user_id).email);
  });

  edgeFunction('manager-invite-email', z.object({ manager_id: z.string() }), (caller, { manager_id }) => {
    const manager = managerOfOwnTeam(caller, manager_id);
    if (manager.status !== 'invited') return { sent: false };
    if (tables.refusalOfInviteMail(caller, manager, 'manager')) return { sent: false };
    const { team_id, email } = manager;
    const { name } = tables.team(team_id);
    mail({
      to: email,
      subject: `Manage ${name} on Workmosaic`,
      text: `${caller.email} invited you to manage ${name}. Sign in to Workmosaic as ${email} and open Settings > Team to accept.\n\nYou then compare a short code with ${caller.email}. Once it is confirmed, you see the members' timelines.`,
    });
    return { sent: true };
  });

  // A confirmed manager can accept again on another computer. Its new key needs a new confirmation.
  procedure(
    'accept_manager_invite',
    ManagerArgs.extend({ p_device_public_key: PublicKey }),
    (caller, args) => {
      const accepted = run(
        `UPDATE team_managers SET status = 'accepted', device_public_key = ?, wrapped_team_key = NULL, confirmed_at = NULL
       WHERE id = ? AND email = ?`,
        args.p_device_public_key,
        args.p_manager_id,
        caller.email,
      );
      if (accepted === 0) refuse('invite_not_found');
      if (tables.ownsAny(caller)) refuse('owns_team');
      return { manager_id: args.p_manager_id };
    },
  );

  procedure(
    'confirm_manager',
    ManagerArgs.extend({
      p_wrapped_team_key: WrappedKey,
      p_device_public_key: PublicKey,
      p_team_public_key: PublicKey,
    }),
    (caller, args) => {
      const manager = managerOfOwnTeam(caller, args.p_manager_id);
      if (manager.status !== 'accepted') refuse('not_accepted');
      if (manager.device_public_key !== args.p_device_public_key) refuse('key_changed');
      if (tables.team(manager.team_id).public_key !== args.p_team_public_key) refuse('team_key_changed');
      run(
        "UPDATE team_managers SET status = 'active', wrapped_team_key = ?, confirmed_at = ? WHERE id = ?",
        args.p_wrapped_team_key,
        nowIso(),
        manager.id,
      );
    },
  );

  procedure('remove_manager', ManagerArgs, (caller, { p_manager_id }) => {
    run('DELETE FROM team_managers WHERE id = ?', managerOfOwnTeam(caller, p_manager_id).id);
  });

  procedure('leave_as_manager', TeamArgs, (caller, { p_team_id }) => {
    const left = run('DELETE FROM team_managers WHERE team_id = ? AND email = ?', p_team_id, caller.email);
    if (left === 0) refuse('manager_not_found');
  });

  procedure(
    'rotate_team_key',
    TeamArgs.extend({
      p_public_key: PublicKey,
      p_manager_keys: z.array(z.object({ manager_id: z.string(), wrapped_team_key: WrappedKey })).default([]),
    }),
    (caller, args) => {
      const { id } = asOwner(caller, args.p_team_id);
      run('UPDATE teams SET public_key = ? WHERE id = ?', args.p_public_key, id);
      // Readers can't open bundles that were sealed for the old key. The members send their days anew, and until then
      // readers have to know that there are some.
      run("UPDATE team_bundles SET ciphertext = '' WHERE team_id = ?", id);
      run('UPDATE team_managers SET wrapped_team_key = NULL WHERE team_id = ?', id);
      for (const { manager_id, wrapped_team_key } of args.p_manager_keys) {
        const sql =
          "UPDATE team_managers SET wrapped_team_key = ? WHERE id = ? AND team_id = ? AND status = 'active'";
        run(sql, wrapped_team_key, manager_id, id);
      }
      // Managers who were confirmed on another computer during the rotation got no key, and must be confirmed again.
      run(
        `UPDATE team_managers SET status = 'accepted', confirmed_at = NULL
         WHERE team_id = ? AND status = 'active' AND wrapped_team_key IS NULL`,
        id,
      );
    },
  );
}
