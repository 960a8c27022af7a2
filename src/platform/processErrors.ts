import type { AppHost } from './platform.ts';

/** Errors that nobody caught, as every host's process tells of them. */
export const processErrors: Pick<AppHost, 'onUncaughtException' | 'onUnhandledRejection'> = {
  onUncaughtException(listener) {
    process.on('uncaughtExceptionMonitor', listener);
    return () => process.off('uncaughtExceptionMonitor', listener);
  },
  onUnhandledRejection(listener) {
    process.on('unhandledRejection', listener);
    return () => process.off('unhandledRejection', listener);
  },
};
