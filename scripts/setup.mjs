/**
 * Brings a fresh clone to the point where the workbench can be built and run. Everything is checked by
 * looking at the disk, so that a set-up machine pays a few milliseconds.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  accessSync,
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { layOutBundle } from "./bundle.mjs";

export const ROOT = path.dirname(path.dirname(fileURLToPath(import.meta.url)));

const BROWSERS = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];

/** What the machine itself has to bring, and the Debian packages that do. */
const SYSTEM_NEEDS = [
  {
    what: "a browser for the window",
    packages: ["chromium"],
    has: () =>
      Boolean(process.env.TOVIX_SHELL_BROWSER) || process.platform !== "linux" || BROWSERS.some(onPath),
    advice: "Install Chromium, Chrome or Edge, or name one in TOVIX_SHELL_BROWSER.",
  },
  { what: "git", packages: ["git"], has: () => onPath("git"), advice: "Install git." },
  {
    what: "a way to hold the agent's commands",
    isOptional: true,
    packages: ["bubblewrap"],
    has: () => process.platform !== "linux" || onPath("bwrap"),
    advice: "Install bubblewrap.",
  },
];

/** `test/bench/fonts.conf` names their folders. */
const TEST_FONTS = [
  ["fonts-noto-cjk", "opentype/noto/NotoSansCJK-Regular.ttc"],
  ["fonts-noto-core", "truetype/noto/NotoSansArabic-Regular.ttf"],
  ["fonts-dejavu-core", "truetype/dejavu/DejaVuSans.ttf"],
  ["fonts-liberation", "truetype/liberation/LiberationSans-Regular.ttf"],
];

/** The real servers that tests run against. Outside CI their tests are left out where they are missing. */
const TEST_NEEDS = [
  {
    what: "an office suite, media tools and fonts for its tests",
    packages: [
      ...["libreoffice-writer", "libreoffice-calc", "libreoffice-impress", "libreoffice-math"],
      ...["poppler-utils", "ffmpeg", ...TEST_FONTS.map(([name]) => name)],
    ],
    has: () =>
      process.platform !== "linux" ||
      (["soffice", "pdftoppm", "ffmpeg"].every(onPath) &&
        TEST_FONTS.every(([, file]) => existsSync(path.join("/usr/share/fonts", file)))),
    advice: `Install LibreOffice, poppler-utils, ffmpeg, ${TEST_FONTS.map(([name]) => name).join(", ")}.`,
  },
  {
    what: "a key store for its tests",
    packages: ["gnome-keyring", "dbus"],
    has: () =>
      process.platform !== "linux" || ["gnome-keyring-daemon", "dbus-daemon", "dbus-send"].every(onPath),
    advice: "Install gnome-keyring and dbus.",
  },
  {
    what: "a mail server for its tests",
    packages: ["dovecot-imapd"],
    has: () => process.platform !== "linux" || existsSync("/usr/lib/dovecot/imap"),
    advice: "Install dovecot-imapd.",
  },
  {
    what: "a search engine and certificates for its tests",
    packages: ["searx", "openssl"],
    has: () => process.platform !== "linux" || ["searx-run", "openssl"].every(onPath),
    advice: "Install searx and openssl.",
  },
  {
    what: "a web system for its tests to learn",
    packages: ["redmine", "redmine-sqlite", "ruby-webrick"],
    has: () => process.platform !== "linux" || existsSync("/usr/share/redmine/bin/rails"),
    advice: "Install redmine and redmine-sqlite.",
  },
];

/** Needed only while packages are being installed on a machine without a ready-made build of them. */
const COMPILER_NEEDS = [
  {
    what: "a compiler for native packages",
    packages: ["python3", "make", "g++"],
    has: () => process.platform !== "linux" || ["python3", "make", "g++"].every(onPath),
    advice: "Install python3, make and g++.",
  },
];

function onPath(program) {
  return (process.env.PATH ?? "").split(path.delimiter).some((folder) => {
    try {
      accessSync(path.join(folder, program), constants.X_OK);
      return folder !== "";
    } catch {
      return false;
    }
  });
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

function run(command, args, options = {}) {
  return new Promise((resolve) => {
    const child = spawn(command, args, { cwd: ROOT, stdio: "inherit", ...options });
    child.on("error", () => resolve(false));
    child.on("close", (status) => resolve(status === 0));
  });
}

/** Returns what keeps the workbench from running, if anything. */
async function installSystemPackages(needs) {
  const missing = needs.filter((need) => !need.has());
  if (!missing.length) return undefined;
  const canInstall = process.getuid?.() === 0 && onPath("apt-get");
  if (!canInstall) {
    const advice = missing.map((need) => `The workbench needs ${need.what}. ${need.advice}`).join("\n");
    if (!missing.every((need) => need.isOptional)) return advice;
    console.log(advice);
    return undefined;
  }
  const packages = missing.flatMap((need) => need.packages);
  console.log(`Installing ${packages.join(", ")}…`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  await run("apt-get", ["update", "-qq"], { env });
  const install = () =>
    run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...packages], { env });
  return (await withoutStartingServices(install))
    ? undefined
    : `The system packages ${packages.join(", ")} could not be installed.`;
}

/** Debian starts a server as soon as it is installed, unless this file refuses. Tests start their own. */
async function withoutStartingServices(install) {
  const policy = "/usr/sbin/policy-rc.d";
  if (existsSync(policy)) return install();
  writeFileSync(policy, "#!/bin/sh\nexit 101\n", { mode: 0o755 });
  try {
    return await install();
  } finally {
    rmSync(policy);
  }
}

/**
 * Node's own headers lie beside most installations; naming them spares the compiler a download. A CI machine throws its
 * build away, so one that is made sooner and runs a little slower costs it less.
 */
function compilerEnv() {
  const prefix = path.dirname(path.dirname(process.execPath));
  const hasHeaders = existsSync(path.join(prefix, "include", "node", "node.h"));
  return {
    ...process.env,
    JOBS: "max",
    ...(process.env.CI === "true" && { CFLAGS: "-O0", CXXFLAGS: "-O0" }),
    ...(hasHeaders && { npm_config_nodedir: prefix }),
  };
}

function npm(args, options) {
  const isWindows = process.platform === "win32";
  return run(isWindows ? "npm.cmd" : "npm", [...args, "--no-audit", "--no-fund", "--loglevel=error"], {
    env: compilerEnv(),
    shell: isWindows,
    ...options,
  });
}

/**
 * Compiles the native packages in a folder of their own while npm fetches the others: both take half a minute, and one
 * processor each. The function that it returns takes what came of it to the packages, and says whether it could.
 */
function compileAhead() {
  const folder = mkdtempSync(path.join(tmpdir(), "tovix-compile-"));
  const { allowScripts, dependencies } = JSON.parse(readFileSync(path.join(ROOT, "package.json"), "utf8"));
  const names = Object.keys(allowScripts).filter((name) => allowScripts[name]);
  const wanted = Object.fromEntries(names.map((name) => [name, dependencies[name]]));
  writeFileSync(path.join(folder, "package.json"), JSON.stringify({ allowScripts, dependencies: wanted }));
  for (const file of ["package-lock.json", ".npmrc"])
    copyFileSync(path.join(ROOT, file), path.join(folder, file));
  const compiling = npm(["install", "--no-save"], { cwd: folder, stdio: "ignore" });
  return async () => {
    try {
      if (!(await compiling)) return false;
      for (const build of names.map((name) => path.join("node_modules", name, "build")))
        cpSync(path.join(folder, build), path.join(ROOT, build), { recursive: true });
      return true;
    } catch {
      return false;
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  };
}

/** `meanwhile` reads the packages' files, but runs no native package: it need not wait until those are compiled. */
export async function setUp(meanwhile = async () => undefined) {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 9))
    fail(`The workbench needs Node.js 20.9 or newer; this is ${process.version}.`);
  const stampPath = path.join(ROOT, "node_modules", ".tovix-setup");
  const fingerprint = createHash("sha256")
    .update(readFileSync(path.join(ROOT, "package-lock.json")))
    .update(process.versions.modules)
    .digest("hex");
  const hasPackages = existsSync(stampPath) && readFileSync(stampPath, "utf8") === fingerprint;
  const withoutCompiler = hasPackages ? undefined : await installSystemPackages(COMPILER_NEEDS);
  if (withoutCompiler) fail(withoutCompiler);
  const system = installSystemPackages([...SYSTEM_NEEDS, ...(process.env.CI === "true" ? TEST_NEEDS : [])]);
  if (!hasPackages) console.log("Installing packages…");
  // Not "npm ci": it refuses a lock file that misses an optional package of another platform, and some
  // registries do not carry all of the engine's platforms.
  const takeCompiled = hasPackages ? undefined : compileAhead();
  const hasFiles = hasPackages || (await npm(["install", "--no-save", "--ignore-scripts"]));
  if (hasFiles) layOutBundle(ROOT);
  const [problem, isCompiled, result] = await Promise.all([
    system,
    hasPackages || takeCompiled().then((isTaken) => hasFiles && (isTaken || npm(["rebuild"]))),
    hasFiles ? meanwhile() : undefined,
  ]);
  if (!isCompiled) fail("The packages could not be installed; npm says why above.");
  if (!hasPackages) writeFileSync(stampPath, fingerprint);
  if (problem) fail(problem);
  return result;
}
