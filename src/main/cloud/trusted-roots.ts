import tls from "node:tls";

let roots: string[] | null = null;

/**
 * The socket options that make `address` trusted. Companies that read their own traffic add their
 * root to the system's store, not to Node's.
 */
export function trustedRootsFor(address: string): { ca?: string[] } {
  if (!address.startsWith("wss:")) return {};
  roots ??= [...tls.getCACertificates("default"), ...tls.getCACertificates("system")];
  return { ca: roots };
}
