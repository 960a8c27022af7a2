/**
 * Probes that answer a designer's question on a real machine: whether the add-ons work in a program that the system
 * started by itself, and who holds the microphone. They only observe, and never run in normal use.
 */

export { startAgentSpikeProbe } from './agentProbe.ts';
export { type MicProbeNeeds, startMicProbe } from './micProbe.ts';
