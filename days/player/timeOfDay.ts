/** An instant of a recorded day as text: its date and time in UTC. */
export const timeOfDay = (ms: number): string => new Date(ms).toISOString().slice(5, 19).replace('T', ' ');
