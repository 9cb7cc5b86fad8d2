import { execFile } from "node:child_process";
import { createRequire } from "node:module";

/** One entry of the system's key store. */
export interface KeyStoreEntry {
  /** Null only when there is none. Rejects when the store does not tell. */
  getPassword(): Promise<string | null>;
  setPassword(password: string): Promise<void>;
}

/** The system may be asking the user for a password meanwhile. */
const ANSWER_MS = 120_000;

/** How a process finds the user's key store, on the three systems. */
const SESSION_VARIABLES = [
  ...["DBUS_SESSION_BUS_ADDRESS", "XDG_RUNTIME_DIR", "DISPLAY", "WAYLAND_DISPLAY", "HOME", "USER"],
  ...["SYSTEMROOT", "USERPROFILE", "APPDATA", "LOCALAPPDATA"],
];

/** On Linux only the Secret Service will do: the kernel's keyring forgets at the next start. */
const HELPER = `
  const { library, appName, password } = JSON.parse(require("node:fs").readFileSync(0, "utf8"));
  try {
    const entry = new (require(library).Entry)(appName, "sealing-key", { linux: { store: "secret-service" } });
    if (password) entry.setPassword(password);
    else process.stdout.write(entry.getPassword() ?? "");
  } catch (error) {
    process.stderr.write(error.message);
    process.exitCode = 1;
  }`;

/**
 * Asks in a process of its own. The library connects to the store on the calling thread, also in its asynchronous
 * form, and waits without a limit; a worker thread that waits so would keep the application from ending.
 */
export function systemKeyStoreEntry(appName: string): KeyStoreEntry {
  const ask = (password?: string) =>
    new Promise<string>((resolve, reject) => {
      const library = createRequire(import.meta.url).resolve("@napi-rs/keyring");
      const env = Object.fromEntries(SESSION_VARIABLES.map((name) => [name, process.env[name]]));
      const options = { env, timeout: ANSWER_MS, killSignal: "SIGKILL", windowsHide: true } as const;
      const helper = execFile(process.execPath, ["-e", HELPER], options, (error, answer, complaint) => {
        process.off("exit", end);
        if (error) reject(new Error(complaint || "no answer"));
        else resolve(answer);
      });
      const end = () => helper.kill("SIGKILL");
      process.once("exit", end);
      // A helper that has ended early is reported above.
      helper.stdin?.on("error", () => undefined).end(JSON.stringify({ library, appName, password }));
    });
  return {
    getPassword: async () => (await ask()) || null,
    setPassword: async (password) => void (await ask(password)),
  };
}
