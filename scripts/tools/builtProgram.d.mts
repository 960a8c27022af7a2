export function isBuilt(): boolean;
export function noteBuild(startedMs: number): void;
export function keepBuild(folder?: string): void;
export function isEarlierBuildKept(folder?: string): boolean;
