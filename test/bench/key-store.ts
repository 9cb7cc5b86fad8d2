import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";

/** A real gnome-keyring on a session bus of its own. */
export interface KeyStore {
  /** Leads a process to it. */
  readonly env: { readonly DBUS_SESSION_BUS_ADDRESS: string };
  /** Each starts the daemon anew on the same keyring, without or with its password. */
  lock(): Promise<void>;
  unlock(): Promise<void>;
  stop(): Promise<void>;
}

const isInstalled = (program: string) => !spawnSync(program, ["--version"]).error;

/** For `skipIf`. Under CI the set-up installs the packages, so there a missing one is a failure. */
export const lacksKeyStore = () =>
  process.env.CI !== "true" && !["gnome-keyring-daemon", "dbus-daemon", "dbus-send"].every(isInstalled);

/** It starts no services by itself: no second keyring, and no window that asks for a password. */
const busConfig = (socket: string) => `<busconfig><type>session</type><listen>unix:path=${socket}</listen>
<policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`;

export async function startKeyStore(): Promise<KeyStore> {
  const folder = mkdtempSync(path.join(tmpdir(), "key-store-"));
  const socket = path.join(folder, "bus");
  const address = { DBUS_SESSION_BUS_ADDRESS: `unix:path=${socket}` };
  const env = {
    ...address,
    PATH: process.env.PATH,
    HOME: folder,
    XDG_DATA_HOME: folder,
    XDG_RUNTIME_DIR: folder,
  };
  const running = new Set<ChildProcess>();
  const endAll = () => {
    for (const child of running) child.kill();
  };
  process.once("exit", endAll);
  function start(program: string, args: string[]) {
    const child = spawn(program, args, { env, stdio: ["pipe", "pipe", "ignore"] });
    // A program that is missing has no exit.
    for (const event of ["exit", "error"]) child.once(event, () => running.delete(child));
    running.add(child);
    return child;
  }
  async function end(child: ChildProcess | undefined): Promise<void> {
    if (child && running.has(child) && child.kill()) await once(child, "exit");
  }

  writeFileSync(path.join(folder, "bus.conf"), busConfig(socket));
  const bus = start("dbus-daemon", [`--config-file=${folder}/bus.conf`, "--nofork", "--print-address"]);
  await Promise.race([once(bus.stdout, "data"), once(bus, "exit")]);
  if (!running.has(bus)) throw new Error("dbus-daemon ended while it started.");

  let daemon: ChildProcess | undefined;
  async function restart(password: string): Promise<void> {
    await end(daemon);
    mkdirSync(path.join(folder, "keyring"), { recursive: true, mode: 0o700 });
    daemon = start("gnome-keyring-daemon", [
      "--foreground",
      "--components=secrets",
      ...(password ? ["--unlock"] : []),
    ]);
    daemon.stdin?.end(password);
    const service = ["--dest=org.freedesktop.secrets", "/org/freedesktop/secrets"];
    const question = [
      "--session",
      "--print-reply",
      ...service,
      "org.freedesktop.Secret.Service.ReadAlias",
      "string:default",
    ];
    while (!spawnSync("dbus-send", question, { env }).stdout.includes("collection/login")) {
      if (!running.has(daemon)) throw new Error("gnome-keyring-daemon ended while it started.");
      await pause(25);
    }
  }

  await restart("password");
  return {
    env: address,
    lock: () => restart(""),
    unlock: () => restart("password"),
    async stop() {
      await end(daemon);
      await end(bus);
      process.off("exit", endAll);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
