import { createHmac, randomUUID, timingSafeEqual } from "node:crypto";

// The same key on every machine, so that a sign-in outlives a restart of this server.
const KEY = "development only";

const base64url = (text: string) => Buffer.from(text).toString("base64url");
const signature = (text: string) => createHmac("sha256", KEY).update(text).digest("base64url");

/** Three parts joined by ".", the last one a signature. */
export function sealToken(kind: string, claims: object): string {
  const head = `${base64url(kind)}.${base64url(JSON.stringify({ ...claims, id: randomUUID() }))}`;
  return `${head}.${signature(head)}`;
}

/** The claims, or null for a token of another kind or one that this server never made. */
export function openToken<Claims>(kind: string, token: string): Claims | null {
  const [tokenKind = "", claims = "", seal = ""] = token.split(".");
  const expected = Buffer.from(signature(`${tokenKind}.${claims}`));
  const given = Buffer.from(seal);
  if (tokenKind !== base64url(kind) || given.length !== expected.length) return null;
  if (!timingSafeEqual(given, expected)) return null;
  return JSON.parse(Buffer.from(claims, "base64url").toString()) as Claims;
}
