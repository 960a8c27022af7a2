export * from './baseSettingsManager.ts';
export * from './blockDefaults.ts';
export * from './dailyEmailTime.ts';
export * from './defaults.ts';
export * from './narrowRealtimeSubscriber.ts';
export * from './schedule.ts';
export * from './settings.ts';
export * from './websites.ts';
