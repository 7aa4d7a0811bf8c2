import { createInterface } from "node:readline";
import { errorMessage } from "../../src/shared/errors/error-message.ts";
import { fieldsOf } from "../../src/shared/value-kinds.ts";

type Fields = Record<string, unknown>;
type Commands = Readonly<Record<string, (request: Fields) => object | Promise<object>>>;

export const say = (record: object): void =>
  void process.stdout.write(`${JSON.stringify(record)}\n`);

/**
 * A helper program's end of the wire: a JSON object a line, and an answer for each that has an id.
 * Nothing else is printed, since texts that people spoke would end in a log.
 */
export function answerLines(commands: Commands, onEnd: () => void = () => {}): void {
  async function answer({ id, command, ...request }: Fields): Promise<void> {
    const run = commands[String(command)];
    try {
      if (!run) throw new Error("Unknown command.");
      const reply = await run(request);
      if (id !== undefined) say({ ...reply, id });
    } catch (error) {
      if (id !== undefined) say({ id, type: "error", error: errorMessage(error) });
    }
  }
  createInterface({ input: process.stdin })
    .on("line", (line) => void answer(fieldsOf(JSON.parse(line))))
    .on("close", () => {
      onEnd();
      process.exit();
    });
}
