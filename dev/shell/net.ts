/*
 * Offers the network functions of Electron on top of Node's fetch. Both the plain fetch and the
 * event-driven ClientRequest go through send, which returns the head of the answer and a guarded
 * body stream, and turns failures into the browser's texts. ClientRequest gathers its body while
 * it is written, sends it when it is ended, and goes through redirects itself so that listeners
 * can decide on them. Cookies are remembered by origin for fetches alone.
 */
import { addAbortListener } from "node:events";
import { Readable, Writable } from "node:stream";

/** The browser's names for what Node reports by a code of its own. */
const FAILURES: Readonly<Record<string, string>> = {
  EAI_AGAIN: "ERR_NAME_NOT_RESOLVED",
  ECONNREFUSED: "ERR_CONNECTION_REFUSED",
  ECONNRESET: "ERR_CONNECTION_RESET",
  EHOSTUNREACH: "ERR_ADDRESS_UNREACHABLE",
  ENETUNREACH: "ERR_ADDRESS_UNREACHABLE",
  ENOTFOUND: "ERR_NAME_NOT_RESOLVED",
  EPIPE: "ERR_CONNECTION_RESET",
  ETIMEDOUT: "ERR_CONNECTION_TIMED_OUT",
  UND_ERR_CONNECT_TIMEOUT: "ERR_CONNECTION_TIMED_OUT",
  UND_ERR_SOCKET: "ERR_CONNECTION_CLOSED",
};
/**
 * A location header on any other status, such as 201, does not redirect: the answer goes to the
 * listeners as it is.
 */
const REDIRECTS: readonly number[] = [301, 302, 303, 307, 308];
/**
 * The Response constructor throws when one of these comes with a body, so send gives null for
 * them.
 */
const NULL_BODY: readonly number[] = [101, 204, 205, 304];
const MAX_REDIRECTS = 20;

const REDIRECT_REFUSED = "Attempted to redirect, but redirect policy was 'error'";

/** A failure of the network is a text in the desktop shell, and carries no code. */
function asNetError(error: unknown): Error {
  // Node's fetch rejects with a general error and puts the real one in its cause. A cause with the
  // code ENOTFOUND becomes "net::ERR_NAME_NOT_RESOLVED"; without a cause or a known code the text
  // is "net::ERR_FAILED".
  const { code = "", message } = ((error as Error).cause ?? {}) as {
    code?: string;
    message?: string;
  };
  if (message === "unexpected redirect") return new Error(REDIRECT_REFUSED);
  // Node has many codes for a certificate it rejects, such as DEPTH_ZERO_SELF_SIGNED_CERT and
  // UNABLE_TO_VERIFY_LEAF_SIGNATURE; they share one text here.
  if (/CERT|SIGNATURE/.test(code)) return new Error("net::ERR_CERT_AUTHORITY_INVALID");
  return new Error(`net::${FAILURES[code] ?? "ERR_FAILED"}`);
}

async function* readPieces(reader: ReadableStreamDefaultReader<Uint8Array>) {
  for (;;) {
    // A connection can break after the head has arrived, when the catch in send is already behind,
    // so errors of the body are translated here.
    const { done, value } = await reader.read().catch((error: unknown) => {
      throw asNetError(error);
    });
    if (done) return;
    yield value;
  }
}

/** Node's own fetch forgets the signal, and with it a time limit, once the request is garbage. */
function readBody(body: ReadableStream<Uint8Array>, signal: AbortSignal): Readable {
  const reader = body.getReader();
  // Without objectMode: false the stream would count pieces instead of bytes when it decides how
  // far to read ahead.
  const pieces = Readable.from(readPieces(reader), { objectMode: false });
  // The stream fails with the signal's own reason, so a time limit reaches the reader as a
  // TimeoutError and not as a network text.
  const watch = addAbortListener(signal, () => pieces.destroy(signal.reason));
  // "close" follows the end, an error and an early destroy alike. The listener leaves the signal,
  // which may outlive many bodies, and cancel gives up what is unread. After a failed read cancel
  // rejects too, which would otherwise count as an unhandled rejection.
  pieces.once("close", () => {
    watch[Symbol.dispose]();
    reader.cancel().catch(() => {});
  });
  return pieces;
}

/**
 * Once body is set, the head's own body is locked by its reader, so the content must be read from
 * here.
 */
interface Answer {
  head: Response;
  body: Readable | null;
}

async function send(request: Request, signal: AbortSignal): Promise<Answer> {
  let head: Response;
  try {
    head = await fetch(request);
  } catch (error) {
    // An abort keeps the reason that the caller gave; only other failures become network texts.
    throw signal.aborted ? signal.reason : asNetError(error);
  }
  if (!head.body || NULL_BODY.includes(head.status)) return { head, body: null };
  return { head, body: readBody(head.body, signal) };
}

/** What each origin asked to be reminded of. */
const cookies = new Map<string, string>();

async function fetchAsShell(input: string | Request, init?: RequestInit): Promise<Response> {
  const request = new Request(input, init);
  const { origin } = new URL(request.url);
  const keepsCookies = request.credentials !== "omit";
  const cookie = keepsCookies && cookies.get(origin);
  if (cookie) request.headers.append("cookie", cookie);
  // The caller's signal is passed on itself where init has one, since request.signal is merely a
  // follower of it.
  const { head, body } = await send(request, init?.signal ?? request.signal);
  const [news] = head.headers.getSetCookie();
  // One cookie is held for each origin, and the next one replaces it. The attributes are cut off:
  // "id=7; Path=/" is kept as "id=7".
  if (keepsCookies && news) cookies.set(origin, news.replace(/;.*/, ""));
  // The head serves as init and supplies status and headers, while the content comes from the
  // guarded stream.
  return new Response(body && (Readable.toWeb(body) as ReadableStream<Uint8Array>), head);
}

type RequestMembers = "abort" | "followRedirect" | "getHeader" | "removeHeader" | "setHeader";

/** One request, told step by step. */
class ClientRequest extends Writable implements Pick<Electron.ClientRequest, RequestMembers> {
  readonly #mode: NonNullable<Electron.ClientRequestConstructorOptions["redirect"]>;
  readonly #headers: Headers;
  /**
   * Kept after sending, because a redirect with 307 or 308 sends the same body again.
   */
  readonly #chunks: Buffer[] = [];
  /**
   * One controller serves all rounds of a request, so destroying it ends whichever fetch is
   * running.
   */
  readonly #ending = new AbortController();
  #url: string;
  #method: string;
  #mayFollow = false;
  #response: Readable | null = null;

  constructor(options: Electron.ClientRequestConstructorOptions | string) {
    // The writable side finishes as soon as the body is handed over; with autoDestroy the request
    // would be destroyed then, before its answer.
    super({ autoDestroy: false });
    const {
      url,
      method = "GET",
      redirect = "follow",
      headers = {},
    } = typeof options === "string" ? { url: options } : options;
    if (!url) throw new Error("The development shell takes the address of a request as its url.");
    this.#url = new URL(url).href;
    this.#method = method.toUpperCase();
    this.#mode = redirect;
    this.#headers = new Headers(
      Object.entries(headers).map(([name, value]) => [name, String(value)]),
    );
  }

  setHeader(name: string, value: string): void {
    this.#headers.set(name, value);
  }

  getHeader(name: string): string {
    return this.#headers.get(name) ?? "";
  }

  removeHeader(name: string): void {
    this.#headers.delete(name);
  }

  /**
   * Counts only while the "redirect" listeners run: #redirect resets the flag before it emits and
   * reads it right after.
   */
  followRedirect(): void {
    this.#mayFollow = true;
  }

  abort(): void {
    if (this.destroyed) return;
    // Queued before destroy queues "close", so listeners hear "abort" first. No error is emitted.
    process.nextTick(() => this.emit("abort"));
    this.destroy();
  }

  override _write(chunk: Buffer, _encoding: string, done: () => void): void {
    this.#chunks.push(chunk);
    done();
  }

  override _final(done: () => void): void {
    // Finishing does not wait for the answer. A later failure of #send reaches listeners as
    // "error" through destroy.
    done();
    this.#send().catch((error) => this.destroy(error));
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void): void {
    // The aborted fetch makes #send reject and call destroy once more, which does nothing on a
    // stream already destroyed.
    this.#ending.abort();
    this.#response?.destroy(error ?? undefined);
    done(error);
  }

  async #send(): Promise<void> {
    // The first request and 20 followed redirects make 21 rounds. A 21st redirect is still told to
    // the listeners before the error ends the loop.
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
      const { signal } = this.#ending;
      // Built anew in each round, since #redirect may have changed the address, the method and the
      // body. A GET with a body would throw, hence null when nothing was written.
      const request = new Request(this.#url, {
        method: this.#method,
        headers: this.#headers,
        body: this.#chunks.length > 0 ? Buffer.concat(this.#chunks) : null,
        redirect: "manual",
        signal,
      });
      const answer = await send(request, signal);
      const location = answer.head.headers.get("location");
      if (!location || !REDIRECTS.includes(answer.head.status)) {
        this.#respond(answer);
        return;
      }
      // Nobody will read the body of a redirect, so it is given up before the next round.
      answer.body?.destroy();
      this.#redirect(answer.head, new URL(location, this.#url).href);
      if (this.destroyed) return;
    }
    throw new Error("net::ERR_TOO_MANY_REDIRECTS");
  }

  #redirect({ status, headers }: Response, url: string): void {
    if (this.#mode === "error") {
      throw new Error(REDIRECT_REFUSED);
    }
    // 303 turns any method into GET, 301 and 302 only POST, and the body is dropped with it. A PUT
    // answered with 302 stays a PUT; 307 and 308 change nothing.
    if (status === 303 || (status < 303 && this.#method === "POST")) {
      this.#method = "GET";
      this.#chunks.length = 0;
    }
    this.#url = url;
    this.#mayFollow = this.#mode === "follow";
    const told = Object.fromEntries([...headers].map(([name, value]) => [name, [value]]));
    this.emit("redirect", status, this.#method, url, told);
    // emit calls the listeners synchronously, so their decision is known here. A request aborted
    // by one of them ends without this error.
    if (!this.#mayFollow && !this.destroyed) throw new Error("Redirect was cancelled");
  }

  #respond({ head, body }: Answer): void {
    // An answer without a body still gets a stream, so its listeners see an end.
    const stream = body ?? Readable.from([]);
    this.#response = stream;
    stream.once("error", (error) => this.destroy(error));
    // The request closes with its answer, so an answer that nobody reads to its end keeps it open.
    stream.once("close", () => this.destroy());
    const message = Object.assign(stream, {
      statusCode: head.status,
      statusMessage: head.statusText,
      headers: Object.fromEntries(head.headers),
    }) satisfies Pick<Electron.IncomingMessage, "headers" | "statusCode" | "statusMessage">;
    this.emit("response", message);
  }
}

export const net = {
  fetch: fetchAsShell,
  request: (options: Electron.ClientRequestConstructorOptions | string) =>
    new ClientRequest(options),
  // A constant: the network is not asked.
  isOnline: () => true,
  online: true,
} satisfies Partial<Record<keyof Electron.Net, unknown>>;
