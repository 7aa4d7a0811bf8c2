/*
 * Plays a helper program for tests behind a real PersistentJsonHelper. The helper's spawn option
 * calls `launch`, which makes a process out of streams and an emitter; each line written to its
 * stdin goes to `reply`, which records it and writes the scripted answer to stdout. Tests steer it
 * by replacing `answer`, and by calling `say` and `exit`, which act on the latest start.
 */
import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { EventEmitter } from "node:events";
import { PassThrough, Writable } from "node:stream";
import { fieldsOf } from "../../shared/value-kinds.ts";
import { type HelperRecord, PersistentJsonHelper } from "../native/persistent-json-helper.ts";

type Reply = HelperRecord | Promise<HelperRecord>;

/** A helper program whose part the test plays: the product's own end of the wire is real. */
export function scriptHelper() {
  const received: HelperRecord[] = [];
  let output = new PassThrough();
  const script = {
    /** Every line that the program was sent, without the ids of requests. */
    received,
    commands: () => received.map(({ command }) => command),
    starts: 0,
    answer: (_request: HelperRecord): Reply => ({}),
    say: (event: HelperRecord) => void output.write(`${JSON.stringify(event)}\n`),
    exit: () => {},
    helper: new PersistentJsonHelper({ name: "scripted", binaryPath: "", spawn: launch }),
  };

  async function reply({ id, ...request }: HelperRecord): Promise<void> {
    received.push(request);
    // Taken before the wait, so that a late answer goes to the process that was asked, even if
    // another was started meanwhile.
    const program = output;
    if (id === undefined) return;
    const answer = await Promise.resolve(script.answer(request)).catch((error: Error) => ({
      type: "error",
      error: error.message,
    }));
    // The id comes last, so a scripted answer can't replace it.
    program.write(`${JSON.stringify({ ...answer, id })}\n`);
  }

  function launch(): ChildProcessWithoutNullStreams {
    script.starts += 1;
    output = new PassThrough();
    const stdin = new Writable({
      write(line: Buffer, _encoding, done) {
        void reply(fieldsOf(JSON.parse(line.toString())));
        done();
      },
    });
    const program = Object.assign(new EventEmitter(), {
      stdin,
      stdout: output,
      stderr: new PassThrough(),
      // Exit follows after `kill` has returned, as with a real process.
      kill: () => setImmediate(() => program.emit("exit", null, "SIGTERM")),
    });
    script.exit = () => void program.emit("exit", 1, null);
    return program as unknown as ChildProcessWithoutNullStreams;
  }

  return script;
}
