import { groupBy, listOf, oneLine, textOf } from '@workmosaic/shared';
import type { InferredTask } from '../inferTaskClient.ts';
import { boundSurfaceOf } from '../spanIdentity.ts';
import type { SurfaceTaskMap } from '../surfaceTaskMap.ts';
import type { Span } from './span.ts';

/**
 * The model's tasks under the names that the person gave them today. What they renamed on some surfaces alone is a task
 * of its own. A call has its own name, also where the model calls another one the same.
 */
export function underGivenNames(
  tasks: readonly InferredTask[],
  sent: readonly Span[],
  map: Pick<SurfaceTaskMap, 'givenName'>,
): InferredTask[] {
  const spans = new Map(sent.map((span) => [span.span_id, span]));
  return tasks.flatMap((task) => {
    if (typeof task?.label !== 'string') return [];
    const title = oneLine(task.label);
    const nameOn = (id: string) => {
      const span = spans.get(id);
      return !span || span.call_key ? title : map.givenName(title, boundSurfaceOf(span));
    };
    // The person may have named it while the model was asked.
    const continued = map.givenName(textOf(task.continuation_of), '');
    const parts = [...groupBy(listOf(task.span_ids).map(String), nameOn)];
    return parts.map(([label, span_ids]) => ({
      ...task,
      // What describes them all may tell of the others.
      ...(parts.length > 1 && { evidence: '' }),
      ...(label === title ? { continuation_of: continued } : { label, continuation_of: label }),
      span_ids,
    }));
  });
}
