import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Socket } from "node:net";
import { MAX_OUTPUT_BYTES, type ProgramEnd, type ProgramRun, runProgram } from "./run-program.ts";

interface Shell {
  readonly child: ChildProcess;
  readonly pipes: readonly [input: Socket, output: Socket, errors: Socket];
}

/** In characters. A shell reads them one by one. */
const LONG_INPUT = 100_000;

/** Each runs one program at a time. */
const idle: Shell[] = [];

/**
 * Has a small shell start the program. Linux begins each start with a copy of the starting process's page tables: from
 * Node.js, that takes several times as long as the git command itself. Never rejects.
 */
export async function runByShell(run: ProgramRun): Promise<ProgramEnd> {
  if ((run.input?.length ?? 0) > LONG_INPUT) return runProgram(run);
  const mark = randomUUID();
  const script = scriptOf(run, mark);
  // No program can be given a zero, and this says so.
  if (script.includes("\0")) return runProgram(run);
  const shell = idle.pop() ?? startShell();
  if (!shell) return runProgram(run);
  const written = [new Written(mark), new Written(mark)] as const;
  const problem = await new Promise<string>((resolve) => {
    const timer = setTimeout(() => end(`It took more than ${run.timeout} ms.`), run.timeout);
    const [input, ...outputs] = shell.pipes;
    const end = (problem: string) => {
      clearTimeout(timer);
      shell.child.off("close", vanish).off("error", fail);
      for (const output of outputs) output.removeAllListeners("data");
      for (const pipe of shell.pipes) pipe.unref();
      resolve(problem);
    };
    const vanish = (code: number | null, signal: string | null) =>
      end(`The shell ended with ${signal ?? code}.`);
    const fail = (error: Error) => end(error.message);
    shell.child.once("close", vanish).once("error", fail);
    // This process stays for an answer, and for nothing else of the shell.
    for (const pipe of shell.pipes) pipe.ref();
    for (const [index, output] of outputs.entries())
      output.on("data", (part: Buffer) => {
        written[index]?.add(part);
        if (written.some(({ length }) => length > MAX_OUTPUT_BYTES)) end("It wrote too much.");
        else if (written.every(({ status }) => status !== undefined)) end("");
      });
    input.write(script);
  });
  if (problem) stop(shell);
  else idle.push(shell);
  const [output, said] = [written[0].text(run.encoding), written[1].text()];
  const reason = problem || (written[0].status === "0" ? "" : said || `status ${written[0].status}`);
  const command = [run.executable, ...run.command].join(" ");
  return { output, said, failure: reason && `Command failed: ${command}\n${reason}` };
}

/** Undefined when this process may open nothing more. */
function startShell(): Shell | undefined {
  // In a group of its own, it can be ended with what it runs. It ends by itself with its input, and so with this process.
  const child = spawn("/bin/sh", { env: {}, cwd: "/", detached: true, stdio: "pipe" });
  child.unref();
  const pipes = [child.stdin, child.stdout, child.stderr] as unknown as Shell["pipes"];
  const shell = { child, pipes };
  child.on("error", () => forget(shell)).on("exit", () => forget(shell));
  if (!pipes.every(Boolean)) return undefined;
  // What becomes of its process tells why a pipe has failed.
  for (const pipe of pipes) pipe.on("error", () => undefined);
  return shell;
}

function forget(shell: Shell): void {
  const place = idle.indexOf(shell);
  if (place >= 0) idle.splice(place, 1);
}

function stop({ child, pipes }: Shell): void {
  const isRunning = child.exitCode === null && child.signalCode === null;
  if (child.pid && isRunning) process.kill(-child.pid, "SIGTERM");
  for (const pipe of pipes) pipe.destroy();
}

/** What a program wrote, up to the mark and its status. */
class Written {
  readonly #parts: Buffer[] = [];
  readonly #mark: string;
  #end = "";
  length = 0;
  status: string | undefined;

  constructor(mark: string) {
    this.#mark = mark;
  }

  add(part: Buffer): void {
    this.#parts.push(part);
    this.length += part.length;
    const most = this.#mark.length + " 255\n".length;
    this.#end = (this.#end + part.toString("latin1", Math.max(0, part.length - most))).slice(-most);
    const at = this.#end.indexOf(this.#mark);
    if (at < 0 || !this.#end.endsWith("\n")) return;
    this.status = this.#end.slice(at + this.#mark.length).trim();
    this.length -= this.#end.length - at;
  }

  text(encoding?: BufferEncoding): string {
    return Buffer.concat(this.#parts, this.length).toString(encoding);
  }
}

const quoted = (word: string): string => `'${word.replaceAll("'", `'\\''`)}'`;

function withInput(program: string, input: string, mark: string): string {
  if (!input) return `${program} </dev/null`;
  // For a pipe the shell copies itself twice, which costs as much as a short git command.
  if (input.endsWith("\n") && !input.includes("\0")) return `${program} <<'${mark}'\n${input}${mark}`;
  // A shell's words hold no zero, and "printf" writes one.
  const format = input.replaceAll("\\", "\\\\").replaceAll("%", "%%").replaceAll("\0", "\\000");
  return `printf -- ${quoted(format)} 2>/dev/null | ${program}`;
}

function scriptOf({ executable, command, env, cwd = "/", input = "" }: ProgramRun, mark: string): string {
  const variables = Object.entries(env).flatMap(([name, value]) =>
    value === undefined ? [] : [`${name}=${quoted(value)}`],
  );
  const program = [...variables, ...[executable, ...command].map(quoted)].join(" ");
  const whole = withInput(program, input, mark);
  // An idle shell must keep no folder in use.
  return `cd -P ${quoted(cwd)} && ${whole}\nstatus=$?; cd /; printf '${mark} %s\\n' $status; printf '${mark} %s\\n' $status >&2\n`;
}
