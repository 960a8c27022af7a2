import { setImmediate as nextTurn } from 'node:timers/promises';
import { PLAYED_VENDORS_PATH } from '@workmosaic/shared';
import type { VendorChange } from '../../backend/vendors/playVendors.ts';
import type { ConnectReply } from '../../src/bridge/channels/workItems.ts';

interface Computer {
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
  /** The addresses that were handed to the browser. */
  state: { opened: string[] };
}

/** Presses a button on a played vendor's consent page, and answers the address that the browser is sent on to. */
export async function answerConsent(address: string, decision: 'allow' | 'deny' = 'allow'): Promise<URL> {
  const page = await (await fetch(address)).text();
  const [, action, request] = /action="([^"]+)".*?name="request" value="(\w+)"/s.exec(page) ?? [];
  if (!request) throw new Error(`No consent page: ${page}`);
  const body = new URLSearchParams({ request, decision });
  const answer = await fetch(new URL(action, address), { method: 'POST', body, redirect: 'manual' });
  return new URL(answer.headers.get('location') ?? '');
}

/** The person connects a ticket source: allows it in the browser, and takes the first workspace on offer. */
export async function connectSource({ ask, state }: Computer, source: string): Promise<ConnectReply> {
  const openedBefore = state.opened.length;
  let isAnswered = false;
  const asked = (ask('workItems:connect', { source }) as Promise<ConnectReply>).finally(() => {
    isAnswered = true;
  });
  while (!isAnswered && state.opened.length === openedBefore) await nextTurn();
  if (!isAnswered) await fetch(await answerConsent(state.opened[openedBefore]));
  const reply = await asked;
  const workspaceId = reply.success ? undefined : reply.workspaces?.[0]?.id;
  return workspaceId ? (ask('workItems:connect', { source, workspaceId }) as Promise<ConnectReply>) : reply;
}

/** What a person can do and see on the local backend's page of the played vendors. */
export function playedVendorsAt(backendUrl: string) {
  const page = `${backendUrl}${PLAYED_VENDORS_PATH}`;
  return {
    async change(vendor: string, change: VendorChange): Promise<void> {
      await fetch(page, { method: 'POST', body: new URLSearchParams({ vendor, change }) });
    },
    /** By vendor, how many sign-ins it knows. */
    async signIns(): Promise<Record<string, number>> {
      return (await fetch(page, { headers: { Accept: 'application/json' } })).json();
    },
  };
}
