import { type SqliteDatabase, type SqliteEngine, sqliteEngine } from '../sqliteEngine.ts';

const DB = sqliteEngine()!;

function fail(code: string): never {
  throw Object.assign(new Error('disk I/O error'), { code });
}

/** A disk of a file server: it shares no memory, and what was open before it went away is of no use afterwards. */
export class FileServer {
  isAway = false;
  /** How a file fails that was open before. */
  readonly #fault: string;
  /** Called when somebody looks for it in vain. */
  onSearch = () => {};
  #timesBack = 0;
  readonly engine = this.#createEngine();

  constructor(fault = 'SQLITE_IOERR_READ') {
    this.#fault = fault;
  }

  comeBack(): void {
    this.isAway = false;
    this.#timesBack += 1;
  }

  #createEngine(): SqliteEngine {
    const server = this;
    return class extends DB {
      readonly #openedAt = server.#timesBack;

      constructor(filePath: string, options?: { readonly?: boolean; timeout?: number }) {
        if (server.isAway) {
          server.onSearch();
          fail('SQLITE_CANTOPEN');
        }
        super(filePath, options);
      }

      override exec(sql: string) {
        super.exec(sql);
        return sql.includes('journal_mode = WAL') ? fail('SQLITE_IOERR_SHMMAP') : this;
      }

      override prepare = ((sql: string) => {
        const statement = super.prepare(sql);
        const { run, get, all } = statement;
        const reaching =
          <Answer>(use: (...values: unknown[]) => Answer) =>
          (...values: unknown[]) =>
            server.isAway || this.#openedAt !== server.#timesBack
              ? fail(server.#fault)
              : use.apply(statement, values);
        return Object.assign(statement, { run: reaching(run), get: reaching(get), all: reaching(all) });
      }) as SqliteDatabase['prepare'];
    };
  }
}
