import { startProgram } from './runningProgram.ts';

/** Starts the built program. Resolves once its window shows the timeline, and tells how long that took. */
export async function openProgram(dataFolder: string) {
  const program = await startProgram({ dataFolder, script: 'dist-main/workbench.js' });
  const { windows } = await program.waitFor((state) => state.windows.some(({ paintedAtMs }) => paintedAtMs));
  const paintedAtMs = await program.timelinePaintedAtMs(windows[0].id);
  return { program, windowId: windows[0].id, tookMs: paintedAtMs - program.startedMs };
}
