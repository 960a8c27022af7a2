/**
 * The tuning constants of task inference, evidence and timeline: one table for the engine, the exports, the team
 * bundles, the MCP tools and the pages. A name's ending gives its unit.
 */
export const TASK_INFERENCE_CONFIG = Object.freeze({
  /** The shortest visit of an application that is kept: in less, the person only passed through it. */
  SPAN_MIN_DURATION_SEC: 10,
  /** The same for a page. */
  SPAN_MIN_DURATION_WEB_SEC: 5,
  /** Below this active time a task, run or visit is a glance: kept, but folded in lists and exports. */
  GLANCE_SEC: 90,
  /** Active time from which a span's content, and not only its title, may be sent for labeling. */
  ARTIFACT_PROMOTION_ACTIVE_SEC: 90,
  MIN_CONTIGUOUS_WRITE_SEC: 90,
  /** A pause of this length separates timeline blocks; the settlement watermark only passes such pauses. */
  TIMELINE_IDLE_BREAK_SEC: 600,
  IDLE_THRESHOLD_SEC: 300,
  /** Time after the last input that still counts as attention: someone is reading. */
  ATTENTION_GRACE_SEC: 60,

  INFERENCE_TRIGGER_UNCLUSTERED_ACTIVE_SEC: 300,
  IDLE_AFTER_UNCLUSTERED_TRIGGER_SEC: 300,
  INFERENCE_SKIP_FLOOR_SEC: 90,
  FANOUT_TRIGGER_SURFACES: 8,
  MAX_INFERENCE_CALLS_PER_DAY: 100,
  /** Waiting work older than this no longer holds the settlement watermark back. */
  PENDING_AGE_BACKSTOP_SEC: 14_400,

  /** An absence of this length forgets which surface continues which task. */
  CONTINUATION_MAP_IDLE_WIPE_SEC: 21_600,
  /** For so long, the names of tasks are offered for work that may continue them. */
  RECENT_TASKS_WINDOW_SEC: 86_400,
  PLACE_MAP_TTL_SEC: 5400,

  /** Sites whose every page is a scrolling feed, by host without "www.". */
  SCROLL_WHOLE_HOST_FEEDS: Object.freeze(['x.com', 'twitter.com', 'facebook.com']),
  /** Sites where one path is a scrolling feed. */
  SCROLL_PATH_FEEDS: Object.freeze([
    Object.freeze({ host: 'youtube.com', path: '/shorts' }),
    Object.freeze({ host: 'instagram.com', path: '/reels' }),
  ]),
  SCROLL_MIN_ACTIVE_SEC: 90,
  SCROLL_MIN_DISTINCT_URLS: 3,
  SCROLL_MAP_TTL_SEC: 300,
  /** A scroll span joins the running block only within this time of its end … */
  EPISODE_GLANCE_BREAK_SEC: 90,
  /** … and only while at least this share of the block's extent is active time. */
  FILL_SHARE_FLOOR: 0.5,

  MEDIA_CHUNK_EMIT_SEC: 300,
  MEDIA_FRESHNESS_CHUNKS: 2,
  MEDIA_MAX_UNATTENDED_HOLD_SEC: 14_400,

  APP_TEXT_REFRESH_SEC: 120,
  APP_TEXT_RELOCK_COOLDOWN_SEC: 120,

  OCR_REFRESH_SEC: 300,
  OCR_APP_MIN_INTERVAL_SEC: 120,
  OCR_DAILY_CAP: 150,
  OCR_OPAQUE_SHARE_FLOOR: 0.5,
  OCR_OPAQUE_WINDOW_SEC: 900,
  OCR_MIN_CONFIDENCE: 0.45,
  OCR_MIN_LINE_CHARS: 3,
  /** Smallest empty gutter, as a share of the image's width, that tells a sidebar from the content. */
  OCR_CROP_GAP_MIN: 0.05,
  OCR_NUDGE_MIN_MINUTES_PER_DAY: 15,
  OCR_NUDGE_LOOKBACK_DAYS: 7,

  /** System processes that can be frontmost but are never anybody's work. */
  IGNORED_NATIVE_APPS: Object.freeze([
    'loginwindow',
    'ScreenSaverEngine',
    'Captive Network Assistant',
    'LockApp',
    'LogonUI',
    'SearchHost',
    'SearchApp',
    'ShellExperienceHost',
    'ShellHost',
    'StartMenuExperienceHost',
  ]),
});
