import { describe, onTestFinished } from 'vitest';
import { testFolder } from '../settings/testing/testManager.ts';
import { BlockStore } from '../stats/blockStore.ts';
import { TaskEventStore } from '../stats/taskEventStore.ts';
import { MemoryBlockStore, MemoryTimelineStore } from './testing/memoryStores.ts';
import { blockStoreContract, timelineStoreContract } from './testing/storesContract.ts';

describe('in memory', () => {
  timelineStoreContract(() => {
    const store = new MemoryTimelineStore();
    return { store, seedWatermark: (userId, ms) => store.watermarks.set(userId, ms) };
  });
  blockStoreContract(() => new MemoryBlockStore());
});

describe('on disk', () => {
  /** Windows removes no folder with an open file in it. */
  const untilTestEnds = <Store extends { close(): void }>(store: Store): Store => {
    onTestFinished(() => store.close());
    return store;
  };
  timelineStoreContract(() => {
    const store = untilTestEnds(new TaskEventStore({ userDataDir: testFolder() }));
    return { store, seedWatermark: (userId, ms) => store.seedWatermark(userId, ms) };
  });
  blockStoreContract(() => untilTestEnds(new BlockStore({ userDataDir: testFolder() })));
});
