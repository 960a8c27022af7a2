import { messageOf } from '@workmosaic/shared';
import type { Platform } from '../platform/platform.ts';
import { logToFile } from '../utils/logToFile.ts';

/**
 * macOS opens a program from a disk image or the Downloads folder in a place that changes at every launch; from there
 * it can neither be updated nor found by the assistants that it serves.
 */
export async function offerMoveToApplications({ app, dialogs }: Platform): Promise<void> {
  if (app.os !== 'darwin' || !app.packaged || app.inApplicationsFolder()) return;
  logToFile(`Running outside Applications: ${app.paths.executable}`);
  const answer = await dialogs.ask({
    message: 'Move Workmosaic to your Applications folder?',
    detail:
      'Workmosaic is running from a temporary copy. Updates and AI connections only work from the Applications folder.',
    buttons: ['Move to Applications', 'Not now'],
    defaultId: 0,
    cancelId: 1,
  });
  if (answer !== 0) return;
  try {
    // The moved copy starts once this process is gone, and the quit that the move asks for would only hide it.
    if (app.moveToApplicationsFolder()) app.exit(0);
  } catch (error) {
    logToFile(`Move to Applications failed: ${messageOf(error)}`);
    dialogs.showError(
      'Could not move Workmosaic',
      'Drag Workmosaic into your Applications folder in Finder, then open it from there.',
    );
  }
}
