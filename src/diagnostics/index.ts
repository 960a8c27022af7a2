/**
 * What helps to find a fault: the self-check, the scrubbed bundle, bug reports and the message to support. It
 * reads from every feature, and no feature from it.
 */

export { registerDiagnosticsHandlers } from './diagnosticsHandlers.ts';
export { exportDiagnostics } from './report.ts';
export { registerSupportHandlers } from './supportHandlers.ts';
