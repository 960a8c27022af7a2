/** Null where the source has nothing to tell, "error" where reading it failed. */
export type Probed<Value> = Value | null | 'error';

/** Numbers by local day, YYYY-MM-DD. */
export type CountsByDay = Record<string, number>;

/** What the pages hold of the timeline, which only they can tell. */
export interface PageCounts {
  renderer_rows_by_day?: CountsByDay;
  /** Whether the pages have received their first snapshot. */
  renderer_primed?: boolean;
}

export interface BugReport extends PageCounts {
  tester_text: string;
  contact?: string;
}

export type ReportReply = { success: true; report_id: string } | { success: false; error: string };

export type ExportReply =
  { success: true; path: string } | { success: false; canceled: true } | { success: false; error: string };

export interface HelpMessage {
  topic: string;
  subject: string;
  message: string;
}

/** The program's own state at one moment, for whoever has to find out what went wrong. */
export interface SelfCheck {
  /** ISO 8601, in UTC. */
  generated_at: string;
  build: {
    app_version: Probed<string>;
    platform: Probed<string>;
    os_version: Probed<string>;
    device_id: Probed<string>;
  };
  auth: {
    user_id: string | null;
    session_state: 'live' | 'dead' | 'none' | 'error';
    /** Negative once it has expired. */
    token_expires_in_sec: Probed<number>;
    last_refresh: Probed<{ evt: string; ts: number | null }>;
  };
  block_history: {
    local_rows: Probed<number>;
    import_done_at: Probed<string>;
    stats_cache_rows: Probed<number>;
  };
  timeline_read: {
    stats_cache_primed: Probed<boolean>;
    stats_cache_task_rows: Probed<number>;
    sqlite_rows_by_day: Probed<CountsByDay>;
    sqlite_unsettled_by_day: Probed<CountsByDay>;
    renderer_rows_by_day: CountsByDay | null;
    renderer_primed: boolean | null;
    sqlite_file_bytes: Probed<number>;
  };
  pipeline: {
    ledger_lines_today: Probed<number>;
    attributions_today: Probed<number>;
    unclustered_backlog: Probed<number>;
    surface_map_entries: Probed<number>;
    watermark_age_sec: Probed<number>;
    last_infer_call: Probed<{ ts: number | null; ok: boolean }>;
    infer_calls_today: Probed<number>;
    /** Epoch milliseconds. */
    circuit_breaker_until: Probed<number>;
    ledger_file_bytes: Probed<number>;
  };
  extensions: {
    connected: Probed<ConnectedExtension[]>;
    last_handshake_ts: Probed<number>;
  };
  environment: {
    timezone: Probed<string>;
    ax_permission: 'granted' | 'denied' | 'unknown' | 'error';
    settings_version: Probed<number>;
    task_inference_enabled: Probed<boolean>;
  };
  /** One verdict for each reader of coding agents. */
  binder_drift: Probed<{ agent: string; status: string }[]>;
  /** The newest lines of the error log, oldest first. */
  recent_errors: Probed<{ ts?: number; evt?: string }[]>;
}

export interface ConnectedExtension {
  transport: 'rest' | 'socket';
  browser: string;
  /** Always null: extensions don't report their version. */
  version: null;
  /** Epoch milliseconds. */
  connected_at: number;
}

/** Requests by which people report a problem. */
export interface DiagnosticsChannels {
  'diagnostics:selfCheck': (counts?: PageCounts) => SelfCheck | null;
  'diagnostics:exportReport': (counts?: PageCounts) => ExportReply;
  'diagnostics:submitReport': (report: BugReport) => ReportReply;
  /** The backend's own answer; `error` when the message didn't get there. */
  'support:sendHelpMessage': (message: HelpMessage) => { success?: boolean; error?: string };
}
