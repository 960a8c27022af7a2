import { createHash } from 'node:crypto';

/** More than an extension that was offline sends at once. */
const REPORTS_KEPT = 5000;

/**
 * The latest reports of extensions. Browsers end an extension at any moment, also between a report and the note that it
 * was sent, and an answer can be lost: the extension then sends the same again, which must not count twice.
 */
export class TakenReports {
  readonly #marks = new Set<string>();

  /** False for one that was taken before. */
  add(report: object): boolean {
    const mark = markOf(report);
    if (this.#marks.has(mark)) return false;
    this.#marks.add(mark);
    if (this.#marks.size > REPORTS_KEPT) this.#marks.delete(this.#marks.values().next().value!);
    return true;
  }

  /** It couldn't be used, and may come again. */
  delete(report: object): void {
    this.#marks.delete(markOf(report));
  }
}

const markOf = (report: object) => createHash('sha1').update(JSON.stringify(report)).digest('base64');
