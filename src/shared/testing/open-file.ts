import { spawn } from "node:child_process";
import { once } from "node:events";
import { onTestFinished } from "vitest";

/** Another program opens the file for writing. The answer ends it, as the end of the test does. */
export async function openInOtherProgram(file: string): Promise<() => Promise<unknown>> {
  const script = `require("node:fs").openSync(process.argv[1], "a"); console.log("open"); setInterval(() => {}, 1000);`;
  const program = spawn(process.execPath, ["-e", script, file], { stdio: ["ignore", "pipe", "inherit"] });
  const ended = once(program, "exit");
  onTestFinished(() => void program.kill());
  await once(program.stdout, "data");
  return () => {
    program.kill();
    return ended;
  };
}
