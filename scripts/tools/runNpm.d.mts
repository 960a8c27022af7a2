export function runNpm(folder: string, ...wanted: string[]): Promise<boolean>;
