import { join } from 'node:path';
import { promptAgent } from '../../src/platform/workbench/playedAgents.ts';
import { commitAndPush } from '../../src/platform/workbench/playedRepositories.ts';
import { Colleagues } from './colleagues.ts';
import type { BackendAddress } from './network.ts';
import type { DayEvent, RecordedDay } from './recordedDay.ts';

/** What doesn't die with the program: the person's repositories, their coding agents and their colleagues. */
export class Surroundings {
  readonly home: string;
  readonly colleagues: Colleagues;
  readonly #day: RecordedDay;

  constructor(day: RecordedDay, folder: string, backend: BackendAddress) {
    this.#day = day;
    this.home = join(folder, 'home');
    this.colleagues = new Colleagues(day, join(folder, 'colleagues'), backend);
  }

  /** Does its part of an event. */
  async happen(event: DayEvent): Promise<void> {
    const { home, colleagues } = this;
    const day = this.#day;
    const nowMs = day.start + event.at;
    for (const computer of colleagues.computers()) await computer.passUntil(nowMs);
    if (event.who) return void (await (await colleagues.computerOf(event.who, nowMs)).happen(event));
    if (event.prompt) promptAgent({ os: day.platform, home }, event.prompt, nowMs);
    if (event.push) commitAndPush(home, event.push, nowMs);
  }
}
