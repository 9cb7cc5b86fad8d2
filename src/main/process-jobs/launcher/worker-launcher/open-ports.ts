import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { processInside, wayInto } from "../../job-network.ts";

const LISTENS = "0A";
const PRIVILEGED_PORTS = 1024;
const LONGEST_REST_MS = 10_000;
/** As the system's lists end for each kind of address. A machine may run without IPv6. */
const KINDS = ["", "6"].filter((kind) => existsSync(`/proc/self/net/tcp${kind}`));

interface InnerServer {
  readonly host: string;
  readonly port: number;
}

/** The servers that listen in a process's network, by the system's own list. That takes milliseconds to read, even when it is empty. */
const serversIn = (pid: number): InnerServer[] =>
  KINDS.flatMap((kind) => {
    const lines = readFileSync(`/proc/${pid}/net/tcp${kind}`, "utf8").trim().split("\n").slice(1);
    return lines.flatMap((line) => {
      const [, local = "", , state] = line.trim().split(/\s+/);
      const port = Number.parseInt(local.split(":")[1] ?? "", 16);
      const host = kind ? "::1" : "127.0.0.1";
      return state === LISTENS && port >= PRIVILEGED_PORTS ? [{ host, port }] : [];
    });
  });

/** How many connections and servers there are, which costs next to nothing to read. */
const countSockets = (pid: number): string =>
  KINDS.map((kind) => /inuse \d+/.exec(readFileSync(`/proc/${pid}/net/sockstat${kind}`, "utf8"))).join();

/**
 * Lets this machine's programs, the browser above all, reach the servers of a confined job under their own ports.
 * Nothing in there can call out through it.
 */
export class OpenPorts {
  readonly #pid: number;
  /** The words that start a program in the network of the application's commands. */
  readonly #enter: readonly string[];
  readonly #servers = new Map<number, Server>();
  #found: readonly InnerServer[] = [];
  #lastLook = "";
  #folder = "";
  #relay: ChildProcess | undefined;

  constructor(pid: number, enter: readonly string[]) {
    this.#pid = pid;
    this.#enter = enter;
  }

  /** Looks for servers that have come or gone since. A port that is taken out here is tried again the next time. */
  update(): void {
    const pid = processInside(this.#pid);
    if (!pid) return;
    // The count stays the same where a server has just taken the place of another.
    const look = `${countSockets(pid)} ${Math.floor(Date.now() / LONGEST_REST_MS)}`;
    if (look !== this.#lastLook) this.#found = serversIn(pid);
    this.#lastLook = look;
    for (const inner of this.#found) if (!this.#servers.has(inner.port)) this.#open(inner, pid);
    for (const [port, server] of this.#servers) {
      if (this.#found.some((inner) => inner.port === port)) continue;
      // Else it would look as if another program listened there.
      server.close();
      this.#servers.delete(port);
    }
  }

  close(): void {
    this.#relay?.kill();
    for (const server of this.#servers.values()) server.close();
    if (this.#folder) rmSync(this.#folder, { recursive: true, force: true });
  }

  #open({ host, port }: InnerServer, pid: number): void {
    const socketPath = this.#startRelay(pid);
    const server = createServer((outside) => {
      const inside = connect(socketPath);
      outside.on("error", () => inside.destroy()).on("close", () => inside.destroy());
      inside.on("error", () => outside.destroy());
      inside.write(`${host} ${port}\n`);
      outside.pipe(inside).pipe(outside);
    });
    this.#servers.set(port, server);
    server.on("error", () => this.#servers.delete(port)).listen(port, "localhost");
  }

  #startRelay(pid: number): string {
    this.#folder ||= mkdtempSync(path.join(tmpdir(), "tovix-ports-"));
    const socketPath = path.join(this.#folder, "relay");
    const script = path.join(path.dirname(fileURLToPath(import.meta.url)), "port-relay.js");
    const [program = "", ...args] = [...wayInto(pid, this.#enter), process.execPath, script, socketPath];
    this.#relay ??= spawn(program, args, { stdio: ["pipe", "ignore", "ignore"] }).on(
      "error",
      () => undefined,
    );
    return socketPath;
  }
}
