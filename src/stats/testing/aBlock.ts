import type { BlockRow } from '../../bridge/storeRows.ts';

export const aBlock = (id: string, fields: Partial<BlockRow> = {}): BlockRow => ({
  id,
  occurred_at: '2026-03-10T09:00:00.000Z',
  local_date: '2026-03-10',
  url: null,
  app_name: 'Chess',
  page_title: null,
  reason: null,
  source: 'text',
  confidence: null,
  active_task_title: null,
  device_id: null,
  ...fields,
});
