import tls, { type SecureContext } from "node:tls";

let context: SecureContext | null = null;

/**
 * The socket options that make `address` trusted. Companies that read their own traffic add their
 * root to the system's store, not to Node's.
 */
export function trustedRootsFor(address: string): { secureContext?: SecureContext } {
  if (!/^(wss|https):/.test(address)) return {};
  // Reading the roots holds the controller up for a tenth of a second: not with every socket.
  context ??= tls.createSecureContext({
    ca: [...new Set([...tls.getCACertificates("default"), ...tls.getCACertificates("system")])],
  });
  return { secureContext: context };
}
