export function findChromium(env?: NodeJS.ProcessEnv, os?: NodeJS.Platform): string | null;
