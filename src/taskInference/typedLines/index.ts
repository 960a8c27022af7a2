/**
 * What the person typed, and the replies around it: the ledger `task-deltas.jsonl`, the join of its rows to spans,
 * and the lines that go along with labeling calls, each once.
 */

export { selfMatcher, stripPrefix } from './authorship.ts';
export { createDeltaEvidence } from './deltaEvidence.ts';
export { DELTAS_FILE, DeltaRecorder } from './deltaRecorder.ts';
export { type DeltaRow, type ReadCause, type ReadLine, rowKey } from './deltaRow.ts';
export { type EventTime, eventTime, groupSpans, type SpanGroups, type TimedSpan } from './eventTime.ts';
export { type Join, type JoinedLine, type JoinedSnapshot, joinDeltas } from './joinDeltas.ts';
export { LiveDeltaEvidence } from './liveDeltaEvidence.ts';
export { hostOf } from './webHosts.ts';
