import { onTestFinished } from 'vitest';
import { sqliteEngine } from '../sqliteEngine.ts';

/** Has some reads fail in a row whose SQL matches, in any store, as a disk may for a moment. The first is number 1. */
export function failReads(sql: RegExp, { first = 1, last }: { first?: number; last?: number } = {}): void {
  const db = new (sqliteEngine()!)(':memory:');
  const statements = Object.getPrototypeOf(db.prepare('SELECT 1'));
  db.close();
  const { get, all } = statements;
  onTestFinished(() => void Object.assign(statements, { get, all }));
  let reads = 0;
  const failing = (read: (...values: unknown[]) => unknown) =>
    function (this: { source: string }, ...values: unknown[]) {
      const isFailing = sql.test(this.source) && ++reads >= first && reads <= (last ?? first);
      if (isFailing) throw Object.assign(new Error('disk I/O error'), { code: 'SQLITE_IOERR_READ' });
      return read.apply(this, values);
    };
  Object.assign(statements, { get: failing(get), all: failing(all) });
}
