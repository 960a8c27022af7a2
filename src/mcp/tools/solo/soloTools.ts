import { queryOf, searchRangeOf } from '../search.ts';
import type { ToolSources } from '../sources.ts';
import { runStatement, sqlOf } from '../sqlStatement.ts';
import { asTool, withClose } from '../toolReply.ts';
import { AccountCopy } from './accountCopy.ts';
import { overview, timeline } from './soloReports.ts';
import { searchTasks } from './soloSearch.ts';
import { SoloStores } from './soloStores.ts';

/** Tools over the history of the account that signed in last. */
export function createSoloTools(sources: ToolSources) {
  const stores = new SoloStores(sources);
  const copy = new AccountCopy();
  const tools = {
    overview: asTool((args) => overview(stores.resolveContext(), args)),
    timeline: asTool((args) => timeline(stores.resolveContext(), args)),
    search_tasks: asTool((args) => {
      const query = queryOf(args);
      const call = stores.resolveContext();
      return searchTasks(call, query, searchRangeOf(args, call.today));
    }),
    query: asTool((args) => {
      const sql = sqlOf(args);
      const call = stores.resolveContext();
      return runStatement(sql, () => copy.databaseFor(call), ['id', 'user_id', 'entry_id']);
    }),
  };
  return withClose(tools, () => {
    copy.close();
    stores.close();
  });
}
