import { TASK_INFERENCE_CONFIG } from './taskInferenceConfig.ts';

const { SCROLL_PATH_FEEDS, SCROLL_WHOLE_HOST_FEEDS } = TASK_INFERENCE_CONFIG;

/** Whether a page belongs to a scrolling feed; `hostKey` is its host without "www.". */
export function isScrollSurface(hostKey: string, path: string): boolean {
  return (
    SCROLL_WHOLE_HOST_FEEDS.includes(hostKey) ||
    SCROLL_PATH_FEEDS.some(
      (feed) => feed.host === hostKey && (path === feed.path || path.startsWith(`${feed.path}/`)),
    )
  );
}

/** Whether a page is a feed that scrolls on without ever changing its address: a whole-host feed's landing page. */
export function isStaticFeed(hostKey: string, path: string): boolean {
  return SCROLL_WHOLE_HOST_FEEDS.includes(hostKey) && /^\/?(home\/?)?$/.test(path);
}
