import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { accessSync, constants, copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import Database from "better-sqlite3";
import { accepts, freePort } from "./ports.ts";

const INSTALLATION = "/usr/share/redmine";
const EMPTY_DATABASE = "/var/lib/dbconfig-common/sqlite3/redmine/instances/default/redmine_default";
const SECRET_KEY = "/etc/redmine/default/secret_key.txt";

export const REDMINE_LOGIN = { username: "admin", password: "walnut-harbour-42" };

/** Why it cannot be started here, else empty. Under CI the set-up installs it, so there that is a failure. */
export function whyNoRedmine(): string {
  if (process.env.CI === "true") return "";
  try {
    for (const file of [EMPTY_DATABASE, SECRET_KEY]) accessSync(file, constants.R_OK);
    return "";
  } catch (error) {
    return `Needs the packages redmine and redmine-sqlite, whose files only root and www-data may read: ${error}`;
  }
}

/** A real Redmine that shows nothing without a login. It has the project "Sales", with an issue for each subject. */
export async function startRedmine(subjects: readonly string[]) {
  const folder = mkdtempSync(path.join(tmpdir(), "redmine-"));
  const file = path.join(folder, "db");
  copyFileSync(EMPTY_DATABASE, file);
  const db = new Database(file);
  db.exec(`UPDATE users SET must_change_passwd = 0;
    INSERT INTO settings (name, value) VALUES ('rest_api_enabled', '1'), ('login_required', '1')`);

  const port = await freePort();
  const base = `http://127.0.0.1:${port}`;
  // The server is no part of the application's own bundle of libraries.
  const RUBYLIB = path.dirname(execFileSync("gem", ["which", "webrick"], { encoding: "utf8" }).trim());
  const settings = { RAILS_ENV: "production", RAILS_LOG_TO_STDOUT: "1", DATABASE_URL: `sqlite3:${file}` };
  const server = spawn(
    "ruby",
    ["bin/rails", "server", "-u", "webrick", "-b", "127.0.0.1", "-p", String(port), "-P", `${file}.pid`],
    { cwd: INSTALLATION, env: { ...process.env, RUBYLIB, ...settings }, stdio: ["ignore", "ignore", "pipe"] },
  );
  let accessLog = "";
  server.stderr.on("data", (text) => {
    accessLog += text;
  });
  const end = () => server.kill("SIGKILL");
  process.once("exit", end);
  while (!(await accepts(port))) {
    if (server.exitCode !== null) throw new Error(`Redmine ended while it started:\n${accessLog}`);
    await pause(100);
  }

  async function seed(method: string, route: string, record: object): Promise<void> {
    const headers = { authorization: `Basic ${btoa("admin:admin")}`, "content-type": "application/json" };
    const answer = await fetch(base + route, { method, headers, body: JSON.stringify(record) });
    if (!answer.ok) throw new Error(`${route} answered ${answer.status}: ${await answer.text()}`);
  }
  await seed("POST", "/projects.json", { project: { name: "Sales", identifier: "sales" } });
  for (const subject of subjects)
    await seed("POST", "/issues.json", { issue: { project_id: "sales", subject } });
  await seed("PUT", "/users/1.json", { user: { password: REDMINE_LOGIN.password } });

  const rowsOf = (query: string) => db.prepare<[], Record<string, unknown>>(query).all();
  return {
    base,
    /** "METHOD path" of each request that may write and has found its address, the seeding aside. */
    writes: () =>
      [...accessLog.matchAll(/"((?!GET|HEAD)[A-Z]+ [^\s?]+)\S* HTTP\S* (?!404)/g)]
        .map(([, request = ""]) => request)
        .filter((request) => !request.endsWith(".json")),
    /** What its users would call its data. */
    records: () => ({
      projects: rowsOf("SELECT * FROM projects"),
      issues: rowsOf("SELECT * FROM issues"),
      users: rowsOf("SELECT id, login, hashed_password, firstname, lastname, admin, status FROM users"),
    }),
    /** Of sessions, feeds and its API. */
    tokens: () => rowsOf("SELECT value FROM tokens").map(({ value }) => String(value)),
    async stop() {
      db.close();
      process.off("exit", end);
      if (end()) await once(server, "exit");
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
