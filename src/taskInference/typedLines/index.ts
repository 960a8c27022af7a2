/**
 * What the person typed, and the replies around it: the ledger `task-deltas.jsonl`, the join of its rows to spans,
 * and the lines that go along with labeling calls, each once.
 */

export { DELTAS_FILE, DeltaRecorder } from './deltaRecorder.ts';
export type { DeltaRow, ReadCause, ReadLine } from './deltaRow.ts';
export { type EventTime, eventTime, groupSpans } from './eventTime.ts';
export { joinInSlices } from './joinDeltas.ts';
export { LiveDeltaEvidence } from './liveDeltaEvidence.ts';
export { hostOf } from './webHosts.ts';
