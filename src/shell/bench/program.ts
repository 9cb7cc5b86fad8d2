import { acquireInstanceLock, startShell } from "../index.ts";

/** A small application: holds its data folder, shows its page, and says on its output what happens. */
const [, , userDataDir = "", pageDir = ""] = process.argv;
const say = (line: string) => process.stdout.write(`${line}\n`);

const lock = await acquireInstanceLock(userDataDir);
if (!lock) {
  say("second");
  process.exit();
}
lock.onSecondLaunch(() => say("asked to show"));
const shell = await startShell({ appName: "Shell test", userDataDir, pageDir });
const window = await shell.createWindow({
  title: "Shell test",
  width: 800,
  height: 600,
  minWidth: 400,
  minHeight: 300,
  backgroundColor: "#123456",
  onForeignLink: () => undefined,
});
window.onPageReady(() => say("ready"));
process.on("SIGTERM", async () => {
  lock.beginEnd();
  say("ending");
  await shell.close();
  lock.release();
  process.exit();
});
