import type { RuntimeProtocolReady } from '../../shared/contracts/runtime-messages.js';

/** How long the runtime may take to announce itself; it opens its database and composes its services first. */
export const runtimeProtocolHandshakeTimeoutMs = 60_000;

export const requiredRuntimeProtocolCapabilities: readonly string[] = Object.freeze([
  'bootstrap-snapshot.v1',
  'command-result.v1',
  'feature-delta.v1',
  'graceful-shutdown.v1',
]);

export interface RuntimeProtocolExpectation {
  hostProtocolVersion: number;
  /** Drawn for each process, so that none can announce itself in another one's place. */
  expectedSessionNonce: string;
  expectedRuntimeVersion: string;
}

/** Gives the runtime's announcement, or nothing for any other message. Throws when this runtime does not fit this host. */
export function negotiateRuntimeProtocol(
  input: RuntimeProtocolExpectation & { message: unknown },
): RuntimeProtocolReady | undefined {
  const { message, hostProtocolVersion, expectedSessionNonce, expectedRuntimeVersion } = input;
  if (!isAnnouncement(message)) return undefined;
  const fits =
    message.protocolVersion === hostProtocolVersion &&
    message.minimumHostProtocolVersion <= hostProtocolVersion &&
    message.maximumHostProtocolVersion >= hostProtocolVersion &&
    message.sessionNonce === expectedSessionNonce &&
    message.runtimeVersion === expectedRuntimeVersion &&
    requiredRuntimeProtocolCapabilities.every((capability) => message.capabilities.includes(capability));
  if (!fits) {
    throw new Error(
      `Agent Runtime protocol mismatch: Host v${hostProtocolVersion}, Runtime v${message.protocolVersion}`,
    );
  }
  return message as RuntimeProtocolReady;
}

type Announcement = {
  protocolVersion: number;
  minimumHostProtocolVersion: number;
  maximumHostProtocolVersion: number;
  runtimeVersion: string;
  sessionNonce: string;
  capabilities: string[];
};

function isAnnouncement(message: unknown): message is Announcement {
  if (typeof message !== 'object' || message === null) return false;
  const fields = message as Record<string, unknown>;
  return (
    fields.type === 'runtime.protocol.ready' &&
    Number.isInteger(fields.protocolVersion) &&
    Number.isInteger(fields.minimumHostProtocolVersion) &&
    Number.isInteger(fields.maximumHostProtocolVersion) &&
    typeof fields.runtimeVersion === 'string' &&
    typeof fields.sessionNonce === 'string' &&
    Array.isArray(fields.capabilities) &&
    fields.capabilities.every((capability) => typeof capability === 'string')
  );
}
