import { spawn } from "node:child_process";
import { buffer } from "node:stream/consumers";

async function ask(program: string, args: string[], input: Uint8Array): Promise<string> {
  const env = { ...process.env, OMP_THREAD_LIMIT: "1" };
  const tool = spawn(program, args, { stdio: ["pipe", "pipe", "ignore"], env });
  // A tool that refuses its input closes the pipe under us; then it has nothing to say.
  tool.stdin.on("error", () => {});
  tool.stdin.end(input);
  const answered = buffer(tool.stdout);
  await new Promise((resolve, reject) => {
    tool.on("close", resolve);
    tool.on("error", reject);
  });
  return (await answered).toString().trim();
}

/** The size of a picture and the lines that can be read in it. */
export async function readPicture(dataUrl: string): Promise<{ size: string; lines: string[] }> {
  const picture = Buffer.from(dataUrl.slice(dataUrl.indexOf(",") + 1), "base64");
  const sizeOnly = "-v error -show_entries stream=width,height -of csv=p=0:s=x -".split(" ");
  const [size, text] = await Promise.all([
    ask("ffprobe", sizeOnly, picture),
    ask("tesseract", ["stdin", "stdout"], picture),
  ]);
  return {
    size,
    lines: text
      .split("\n")
      .map((line) => line.trim())
      .filter(Boolean),
  };
}
