import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { useFollowing } from './useFollowing.ts';

it.each([
  { opener: 'a key', hasRing: true, drawn: [true, true] },
  { opener: 'the mouse', hasRing: false, drawn: [false, true] },
])('draws what $opener opens: $drawn', ({ hasRing, drawn }) => {
  vi.spyOn(document.body, 'matches').mockReturnValue(hasRing);
  const renders: boolean[] = [];
  renderHook(() => renders.push(useFollowing(true)));
  vi.restoreAllMocks();
  expect(renders).toEqual(drawn);
});
