/** Of a recorded day, with its date, in UTC. */
export const timeOfDay = (ms: number): string => new Date(ms).toISOString().slice(5, 19).replace('T', ' ');
