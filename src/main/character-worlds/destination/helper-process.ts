import { type ChildProcess, fork } from "node:child_process";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { newToken, type ObjectIdentity, sameFilesystemObject } from "../file-access/index.ts";
import { exportError, stableBrokerError } from "./errors.ts";
import { AUTH_VARIABLE, BROKER_PROTOCOL_VERSION, type HelperRequestType } from "./protocol.ts";

const HELPER_ENV_KEYS = [
  ...["ComSpec", "LANG", "LC_ALL", "PATH", "PATHEXT", "Path"],
  ...["SystemRoot", "TEMP", "TMP", "TMPDIR", "WINDIR"],
];
const TERMINATE_AFTER_MS = 1000;
const KILL_AFTER_MS = 3000;

export interface HelperStart {
  readonly helperFile: string;
  readonly folder: string;
  readonly folderIdentity: ObjectIdentity;
  readonly timeoutMs: number;
  readonly forkProcess?: typeof fork | undefined;
}

export interface SentRequest {
  readonly id: string;
  /** Settles with the helper's answer however late it comes, or fails when the helper stops. */
  readonly answer: Promise<Record<string, unknown>>;
}

interface Pending {
  readonly type: HelperRequestType | "hello";
  resolve(result: Record<string, unknown>): void;
  reject(error: Error): void;
}

/** One helper process and the requests that it has not answered yet. It answers them in their order. */
export class HelperProcess {
  /** Resolves once the helper has shown that it works in the approved folder. */
  readonly ready: Promise<unknown>;
  readonly exited: Promise<void>;
  readonly #auth = newToken();
  readonly #pending = new Map<string, Pending>();
  readonly #start: HelperStart;
  readonly #child: ChildProcess;
  readonly #readyTimer: NodeJS.Timeout;
  #sequence = 0;
  #stopped = false;

  constructor(start: HelperStart) {
    this.#start = start;
    this.#child = (start.forkProcess ?? fork)(start.helperFile, [], {
      cwd: start.folder,
      env: helperEnvironment(this.#auth),
      execArgv: [],
      stdio: ["ignore", "ignore", "ignore", "ipc"],
      serialization: "advanced",
    });
    this.ready = this.#expect("hello", "hello");
    this.exited = new Promise((resolve) => this.#child.once("exit", () => resolve()));
    this.#readyTimer = setTimeout(
      () => this.terminate(exportError("EXPORT_BROKER_TIMEOUT", "Destination broker startup timed out")),
      start.timeoutMs,
    ).unref();
    this.#child.on("message", (message) => this.#onMessage(fieldsOf(message)));
    // For good, not once: an "error" that nobody hears ends the application.
    this.#child.on("error", () => this.terminate());
    // Not "exit", which may overtake the last answer.
    this.#child.on("disconnect", () => this.terminate());
  }

  get folder(): string {
    return this.#start.folder;
  }

  get isStopped(): boolean {
    return this.#stopped;
  }

  send(type: HelperRequestType, payload: object): SentRequest {
    if (this.#stopped) throw exportError("EXPORT_BROKER_FAILURE", "Destination broker stopped");
    const id = `${this.#auth.slice(0, 16)}-${++this.#sequence}`;
    try {
      this.#child.send({ auth: this.#auth, id, type, payload }, (failure) => failure && this.terminate());
    } catch (error) {
      throw stableBrokerError(error);
    }
    return { id, answer: this.#expect(id, type) };
  }

  /**
   * The channel closes first, at which the helper removes its unfinished files and exits. On Windows a signal
   * would end it without that, and a helper that is stuck in a file call heeds only the last signal.
   */
  terminate(startFailure = exportError("EXPORT_BROKER_FAILURE")): void {
    if (this.#stopped) return;
    this.#stopped = true;
    clearTimeout(this.#readyTimer);
    for (const { type, reject } of this.#pending.values()) {
      if (type === "hello") reject(startFailure);
      else if (type === "commit") reject(exportError("EXPORT_COMMIT_OUTCOME_UNKNOWN"));
      else reject(exportError("EXPORT_BROKER_FAILURE", "Destination broker stopped"));
    }
    this.#pending.clear();
    const child = this.#child;
    if (child.connected) child.disconnect();
    if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
    const terminate = setTimeout(() => child.kill("SIGTERM"), TERMINATE_AFTER_MS).unref();
    const kill = setTimeout(() => child.kill("SIGKILL"), KILL_AFTER_MS).unref();
    child.once("exit", () => [terminate, kill].map(clearTimeout));
  }

  #expect(id: string, type: Pending["type"]): SentRequest["answer"] {
    const answer: SentRequest["answer"] = new Promise((resolve, reject) => {
      this.#pending.set(id, { type, resolve, reject });
    });
    // The caller may have given up waiting by the time that it fails.
    answer.catch(() => undefined);
    return answer;
  }

  #onMessage(message: Record<string, unknown>): void {
    if (message.auth !== this.#auth) return;
    const isHello = message.kind === "hello";
    if (isHello && !this.#acceptsHello(message)) {
      this.terminate(exportError("EXPORT_DESTINATION_CHANGED"));
      return;
    }
    if (isHello) clearTimeout(this.#readyTimer);
    const id = isHello ? "hello" : textOf(message.id);
    const pending = this.#pending.get(id);
    this.#pending.delete(id);
    if (isHello || message.ok === true) pending?.resolve(fieldsOf(message.result));
    else pending?.reject(stableBrokerError(message.error));
  }

  #acceptsHello({ version, identity }: Record<string, unknown>): boolean {
    return (
      version === BROKER_PROTOCOL_VERSION &&
      sameFilesystemObject(fieldsOf(identity), this.#start.folderIdentity)
    );
  }
}

function helperEnvironment(auth: string): NodeJS.ProcessEnv {
  const inherited = HELPER_ENV_KEYS.filter((name) => process.env[name] !== undefined);
  return { ...Object.fromEntries(inherited.map((name) => [name, process.env[name]])), [AUTH_VARIABLE]: auth };
}
