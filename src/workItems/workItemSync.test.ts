import { ONE_DAY_MS, ONE_MINUTE_MS } from '@workmosaic/shared';
import { describe, expect, it, vi } from 'vitest';
import { JumpingClock } from '../utils/testing/jumpingClock.ts';
import { codeError, ReconnectRequired } from './signIn/signInErrors.ts';
import type { SignInResult } from './signIn/vendorClient.ts';
import { ShortAnswer } from './sources/vendorData.ts';
import { aFolder, aGate, anItem, NOW } from './testing/fixtures.ts';
import { createWorkItemStore } from './workItemStore.ts';
import { WorkItemSync } from './workItemSync.ts';

const site = (id: string) => ({ id, name: id, url: '' });

const anAdapter = (id: string) => ({
  id,
  displayName: id,
  auth: { mode: 'signin' as const, url: '' },
  listWorkspaces: vi.fn(async () => [site('one')]),
  listItems: vi.fn(async () => [anItem(`${id}:1`)]),
  access: vi.fn(async () => ({ installations: 1, suspended: 0 })),
});

/** Ada has connected Jira and Linear, and both have synced. */
async function aLoop() {
  const clock = new JumpingClock(NOW);
  const store = createWorkItemStore(aFolder(), clock.now);
  const adapters = { jira: anAdapter('jira'), linear: anAdapter('linear') };
  const client = {
    connect: vi.fn(async () => {}),
    connectInteractive: vi.fn(async (): Promise<SignInResult> => ({})),
    close: vi.fn(async () => {}),
  };
  const deps = {
    currentUserId: vi.fn((): string | null => 'ada'),
    removeCredentials: vi.fn(),
    onPoolChanged: vi.fn(),
    log: vi.fn(),
  };
  const sync = new WorkItemSync({ ...deps, store, adapters, clock, createClient: async () => client });
  const pass = (ms = 0) => clock.advanceTo(clock.now() + ms);
  for (const source of ['jira', 'linear']) await sync.connect(source);
  await pass(1);
  vi.clearAllMocks();

  /** Starts a sync whose pull of Jira waits. The returned function lets the pull go on, which then ends with `end`. */
  async function holdPull(end: () => ReturnType<typeof anItem>[] = () => [anItem('late')]) {
    const gate = aGate();
    adapters.jira.listItems.mockImplementationOnce(() => gate.pass().then(end));
    void sync.kick();
    await gate.reached;
    return () => {
      gate.open();
      return pass();
    };
  }
  const refs = () => sync.listItems().map(({ ref }) => ref);
  return { ...deps, ...adapters, sync, store, client, pass, holdPull, refs };
}

describe('the loop', () => {
  it('ticks at the start, every quarter of an hour and after sleep, until it is stopped', async () => {
    const { sync, jira, pass } = await aLoop();
    const power = { on: vi.fn(), removeListener: vi.fn() };
    sync.start(power);
    sync.start(power);
    await pass(15 * ONE_MINUTE_MS);
    power.on.mock.calls[0][1]();
    await pass();
    sync.stop(power);
    await pass(ONE_DAY_MS);
    expect(jira.listItems).toHaveBeenCalledTimes(3);
    expect(power.removeListener.mock.calls).toEqual(power.on.mock.calls);
  });

  it.each([
    ['kick', 2],
    ['tick', 1],
  ] as const)('answers three of %s during a tick with %i pulls in all', async (ask, pulls) => {
    const { sync, jira, holdPull } = await aLoop();
    const letGo = await holdPull();
    await Promise.all([sync[ask](), sync[ask](), sync[ask]()]);
    await letGo();
    expect(jira.listItems).toHaveBeenCalledTimes(pulls);
  });

  it('keeps the items of a source that fails, goes on to the next, and calls it stale after a day', async () => {
    const { sync, jira, client, pass, refs } = await aLoop();
    jira.access.mockResolvedValue({ installations: 0, suspended: 0 });
    jira.listItems.mockRejectedValue(new Error('down'));
    await pass(ONE_DAY_MS);
    await sync.kick();
    expect(sync.getConnections()).toMatchObject([
      {
        last_error: 'sync_failed',
        needs_reconnect: false,
        item_count: 1,
        stale: true,
        access: { installations: 0 },
      },
      { last_error: null, stale: false },
    ]);
    expect([refs(), client.close.mock.calls.length]).toEqual([['jira:1', 'linear:1'], 2]);
  });

  it('keeps the tickets that the vendor counts and does not send', async () => {
    const { sync, jira, refs } = await aLoop();
    jira.listItems.mockRejectedValueOnce(new ShortAnswer([anItem('jira:2')]));
    await sync.kick();
    expect([refs(), sync.getConnections()[0].last_error]).toEqual([['jira:2', 'jira:1', 'linear:1'], null]);
    jira.listItems.mockRejectedValueOnce(new ShortAnswer([], ({ ref }) => ref === 'jira:1'));
    await sync.kick();
    expect(refs()).toEqual(['jira:1', 'linear:1']);
  });

  it('leaves a source alone that needs the person, and still offers its items', async () => {
    const { sync, jira } = await aLoop();
    jira.listItems.mockRejectedValue(new ReconnectRequired());
    await sync.kick();
    await sync.kick();
    expect(sync.getConnections()[0]).toMatchObject({
      needs_reconnect: true,
      last_error: 'reconnect_required',
    });
    expect([jira.listItems.mock.calls.length, sync.getPool().byRef.size]).toEqual([1, 2]);
  });

  it('announces the pool when its items change, and not when one is reworded or nobody is signed in', async () => {
    const { sync, jira, onPoolChanged, currentUserId } = await aLoop();
    jira.listItems.mockResolvedValueOnce([anItem('jira:1', { title: 'Reworded' })]).mockResolvedValueOnce([]);
    await sync.kick();
    await sync.kick();
    currentUserId.mockReturnValue(null);
    await sync.kick();
    expect(onPoolChanged.mock.calls).toMatchObject([[{ user_id: 'ada', items: [{ ref: 'linear:1' }] }]]);
    expect([sync.getPool().user_id, sync.listItems(), sync.getConnections()]).toEqual([null, [], []]);
  });
});

describe('a pull that ends late', () => {
  it('writes nothing after a stop', async () => {
    const { sync, linear, holdPull, refs } = await aLoop();
    const letGo = await holdPull();
    void sync.kick();
    sync.stop();
    await letGo();
    expect([refs(), linear.listItems.mock.calls]).toEqual([['jira:1', 'linear:1'], []]);
  });

  it('brings nothing back after a disconnect', async () => {
    const { sync, store, holdPull, removeCredentials } = await aLoop();
    const letGo = await holdPull();
    expect(sync.disconnect('jira')).toEqual({ success: true });
    await letGo();
    expect([store.readSnapshot('ada', 'jira'), sync.getConnections()]).toMatchObject([
      null,
      [{ source: 'linear' }],
    ]);
    expect([removeCredentials.mock.calls, [...sync.getPool().byRef.keys()]]).toEqual([
      [['jira', 'ada']],
      ['linear:1'],
    ]);
  });

  it('does not mark the connection that has taken its place', async () => {
    const { sync, holdPull } = await aLoop();
    const letGo = await holdPull(() => {
      throw new ReconnectRequired();
    });
    sync.disconnect('jira');
    await sync.connect('jira');
    await letGo();
    expect(sync.getConnections()[1]).toMatchObject({ source: 'jira', needs_reconnect: false, item_count: 1 });
  });

  it("stays its own person's after a change of account", async () => {
    const { store, holdPull, currentUserId, onPoolChanged, refs } = await aLoop();
    const letGo = await holdPull();
    currentUserId.mockReturnValue('grace');
    await letGo();
    expect([store.listItems('ada')[0].ref, refs(), onPoolChanged.mock.calls]).toEqual(['late', [], []]);
  });
});

describe('a connect', () => {
  it('opens the browser once for a credential that the vendor refuses', async () => {
    const { sync, jira, client } = await aLoop();
    client.connectInteractive.mockResolvedValue({ notice: 'token_replaced' });
    jira.listWorkspaces.mockRejectedValueOnce(new ReconnectRequired());
    expect(await sync.connect('jira')).toEqual({
      success: true,
      workspace: site('one'),
      notice: 'token_replaced',
    });
    jira.listWorkspaces.mockRejectedValue(new ReconnectRequired('unauthorized'));
    expect(await sync.connect('jira')).toEqual({ success: false, error: 'unauthorized' });
    expect(client.connectInteractive).toHaveBeenCalledTimes(2);
  });

  it.each([
    [[], undefined, { error: 'no_workspace' }],
    [['a', 'b'], undefined, { error: 'choose_workspace', workspaces: [site('a'), site('b')] }],
    [['a'], 'b', { error: 'choose_workspace' }],
    [['a', 'b'], 'b', { success: true, workspace: site('b') }],
  ])('among %j with the choice %s', async (ids, workspaceId, reply) => {
    const { sync, jira } = await aLoop();
    jira.listWorkspaces.mockResolvedValue(ids.map(site));
    expect(await sync.connect('jira', { workspaceId })).toMatchObject(reply);
  });

  it("tells a failure by its code, never by a vendor's words", async () => {
    const { sync, client, currentUserId } = await aLoop();
    client.connect
      .mockRejectedValueOnce(codeError('github_unavailable'))
      .mockRejectedValueOnce(new Error('Ticket text'));
    const errors = [
      await sync.connect('jira'),
      await sync.connect('jira'),
      await sync.connect('constructor'),
    ];
    currentUserId.mockReturnValueOnce('grace');
    errors.push(await sync.connect('jira'));
    expect(errors).toEqual(
      ['github_unavailable', 'connect_failed', 'unknown_source', 'user_changed'].map((error) => ({
        success: false,
        error,
      })),
    );
  });
});
