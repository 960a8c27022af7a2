export function pageValues(options?: { packaged?: boolean }): Record<string, string>;
export function definePageValues(values: Record<string, string>): Record<string, string>;
