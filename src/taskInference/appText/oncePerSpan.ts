import type { EventLog } from './extractResult.ts';

/** A log for what stays true tick after tick: each event is written once for each span. */
export function oncePerSpan(
  logger: EventLog,
): (span: { span_id: string; app: string }, evt: string, fields?: Record<string, unknown>) => void {
  let spanId: string | null = null;
  const written = new Set<string>();
  return (span, evt, fields) => {
    if (span.span_id !== spanId) written.clear();
    spanId = span.span_id;
    if (written.has(evt)) return;
    written.add(evt);
    logger.log({ evt, app: span.app, ...fields });
  };
}
