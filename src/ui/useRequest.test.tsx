import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { withStandIn } from './testing/testPage.tsx';
import { useRequest } from './useRequest.ts';

function aRequest() {
  const reads: { resolve(answer: string): void; reject(error: Error): void }[] = [];
  const read = () => new Promise<string>((resolve, reject) => reads.push({ resolve, reject }));
  const { result, rerender } = renderHook(
    ({ day, refreshKey }) => useRequest(day, read, { refreshKey, onFocus: true }),
    { initialProps: { day: 'Monday' } as { day: string | null; refreshKey?: number } },
  );
  const answer = (index: number, text: string) => act(async () => reads[index].resolve(text));
  return { reads, result, rerender, answer };
}

it('keeps an answer while its subject is read again, and never shows it for another', async () => {
  const { reads, result, rerender, answer } = aRequest();
  await answer(0, 'of Monday');
  rerender({ day: 'Monday', refreshKey: 1 });
  expect(result.current).toMatchObject({ answer: 'of Monday', loading: false });
  rerender({ day: 'Tuesday', refreshKey: 1 });
  expect(result.current).toMatchObject({ answer: undefined, loading: true });
  await answer(2, 'of Tuesday');
  await answer(1, 'of Monday, late');
  expect(result.current.answer).toBe('of Tuesday');
  rerender({ day: null });
  expect([result.current.answer, result.current.loading, reads.length]).toEqual([undefined, false, 3]);
});

it('says that a read failed, until another succeeds', async () => {
  const { reads, result, answer } = aRequest();
  await act(async () => reads[0].reject(new Error('locked')));
  expect(result.current).toMatchObject({ answer: undefined, failed: true, loading: false });
  window.dispatchEvent(new Event('focus'));
  await answer(reads.length - 1, 'there again');
  expect(result.current).toMatchObject({ answer: 'there again', failed: false });
});

it('shows a page that comes back what it remembers about the same subject, and reads it again', async () => {
  withStandIn();
  const reads: string[] = [];
  const draw = (subject: string) => {
    const read = async () => {
      reads.push(subject);
      return `of ${subject}`;
    };
    return renderHook(() => useRequest(subject, read, { remembers: true })).result;
  };
  draw('Ada');
  await act(async () => undefined);
  expect([draw('Ada').current.answer, draw('Grace').current.answer]).toEqual(['of Ada', undefined]);
  await act(async () => undefined);
  expect(reads).toEqual(['Ada', 'Ada', 'Grace']);
});
