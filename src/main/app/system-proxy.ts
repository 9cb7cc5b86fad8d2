/*
 * Finds the proxy in the system's settings and puts it into the environment. adoptSystemProxy asks
 * readSystemProxy, which picks the source by platform and desktop and hands its text to one of
 * four parsers. Each parser reduces its format to a SystemProxy, and proxyVariables turns that
 * into variables. The parsers are pure and answer "none" to empty text, so failures come from
 * reading and end in a log line.
 */
import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { errorMessage, getLogger } from "../base/index.ts";

type Environment = NodeJS.ProcessEnv;

/** "manual" with the addresses that the user has set, each with or without its scheme, and the hosts beside them. */
export type SystemProxy =
  | { readonly mode: "none" | "script" }
  | { readonly mode: "manual"; readonly http: string; readonly https: string; readonly direct: string[] };

/**
 * Looked for in capitals and in lower case. ALL_PROXY only counts as a choice already made and is
 * not set here.
 */
const PROXY_VARIABLES = ["HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY"];
const THIS_MACHINE = ["localhost", "127.0.0.1", "::1"];
/**
 * The start waits for the answer, so a program that hangs is ended after three seconds and counts
 * as a failed read.
 */
const READ_TIMEOUT_MS = 3_000;
const NONE: SystemProxy = { mode: "none" };

const log = getLogger("network");

/**
 * A program that the desktop starts has no variables for its proxy, though the system's settings may name one. They are
 * read once, before anything connects, and stand in the environment from then on: the engine and its tools inherit it.
 */
export async function adoptSystemProxy(env: Environment = process.env): Promise<void> {
  // One variable with a value is enough to leave the whole environment as it is. An empty one
  // counts as unset.
  if (PROXY_VARIABLES.some((name) => env[name] || env[name.toLowerCase()])) return;
  try {
    const proxy = await readSystemProxy(env);
    if (proxy.mode === "script")
      log.warn("the system finds its proxy by a script, which is not run: name the proxy in HTTPS_PROXY");
    // For "script" and "none" this assigns nothing. Hosts already exempt are passed in, because
    // NO_PROXY is written anew and would lose them otherwise.
    Object.assign(env, proxyVariables(proxy, env.NO_PROXY || env.no_proxy));
  } catch (error) {
    // A missing program or a timeout ends here too, and the application goes on without a proxy
    // from the system.
    log.info("the system's proxy settings could not be read: %s", errorMessage(error));
  }
}

export function proxyVariables(proxy: SystemProxy, exempt = ""): Record<string, string> {
  if (proxy.mode !== "manual") return {};
  const [http, https] = [proxy.http, proxy.https].map((address) =>
    !address || address.includes("://") ? address : `http://${address}`,
  );
  // Without an address NO_PROXY is left out too, so a manual setting with empty fields changes
  // nothing.
  if (!http && !https) return {};
  // Clients agree on ".firm.test" for a domain with all its hosts.
  const direct = proxy.direct.map((host) => host.trim().replace(/^\*\./, ".")).filter(Boolean);
  // The set drops duplicates and keeps the first place of each host, with this machine in front.
  return {
    ...(http && { HTTP_PROXY: http }),
    ...(https && { HTTPS_PROXY: https }),
    NO_PROXY: [...new Set([...THIS_MACHINE, ...direct, ...exempt.split(",").filter(Boolean)])].join(","),
  };
}

async function readSystemProxy(env: Environment): Promise<SystemProxy> {
  // Rejects when the program is missing, fails or runs out of time. The caller of readSystemProxy
  // catches that.
  const run = async (program: string, ...args: string[]) => {
    const { stdout } = await promisify(execFile)(program, args, { env, timeout: READ_TIMEOUT_MS });
    return stdout;
  };
  if (process.platform === "win32")
    return proxyOfRegistry(
      await run("reg", "query", "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings"),
    );
  if (process.platform === "darwin") return proxyOfScutil(await run("scutil", "--proxy"));
  // The variable may hold several names joined by colons, hence the search for a whole word.
  if (/\bKDE\b/i.test(env.XDG_CURRENT_DESKTOP ?? "")) {
    const settings = env.XDG_CONFIG_HOME || path.join(env.HOME || homedir(), ".config");
    // A file that cannot be read gives empty text, which proxyOfKde takes as no proxy.
    return proxyOfKde(await readFile(path.join(settings, "kioslaverc"), "utf8").catch(() => ""));
  }
  return proxyOfGsettings(await run("gsettings", "list-recursively", "org.gnome.system.proxy"));
}

/** Lines such as `org.gnome.system.proxy.http host 'proxy.firm.test'`. */
export function proxyOfGsettings(output: string): SystemProxy {
  // The key brings its own separator: " mode" reads the main schema, ".http host" a schema below
  // it. The space at the end of the prefix keeps a longer key from matching.
  const value = (key: string) =>
    output
      .split("\n")
      .find((line) => line.startsWith(`org.gnome.system.proxy${key} `))
      ?.slice(`org.gnome.system.proxy${key} `.length)
      .trim() ?? "";
  const words = (text: string) => [...text.matchAll(/'([^']*)'/g)].map(([, word = ""]) => word);
  const [mode] = words(value(" mode"));
  if (mode === "auto") return { mode: "script" };
  if (mode !== "manual") return NONE;
  // The host is quoted in the output and the port is not, so only the host goes through `words`.
  const address = (scheme: string) => withPort(words(value(`.${scheme} host`))[0], value(`.${scheme} port`));
  const direct = words(value(" ignore-hosts"));
  return { mode, http: address("http"), https: address("https"), direct };
}

/** The desktop's file: `httpsProxy=http://proxy.firm.test 8080`. */
export function proxyOfKde(file: string): SystemProxy {
  const value = (key: string) => new RegExp(`^${key}=(.*)$`, "m").exec(file)?.[1]?.trim() ?? "";
  const type = value("ProxyType");
  if (type === "2" || type === "3") return { mode: "script" };
  if (type !== "1") return NONE;
  const address = (key: string) => withPort(...(value(key).split(/\s+/) as [string, string?]));
  const direct = value("NoProxyFor").split(",");
  return { mode: "manual", http: address("httpProxy"), https: address("httpsProxy"), direct };
}

/** `ProxyServer` is one address for all, or "http=…;https=…". */
export function proxyOfRegistry(output: string): SystemProxy {
  const value = (name: string) =>
    new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*)$`, "m").exec(output)?.[1]?.trim() ?? "";
  // Number reads the hexadecimal "0x1" as 1, and a missing entry as 0. A script counts only while
  // the fixed proxy is off.
  if (Number(value("ProxyEnable")) !== 1) return value("AutoConfigURL") ? { mode: "script" } : NONE;
  const server = value("ProxyServer");
  // From "http=a:1;https=b:2" the scheme "https" gives "b:2". A scheme that the list lacks gives
  // an empty address.
  const address = (scheme: string) =>
    server.includes("=") ? (new RegExp(`(?:^|;)${scheme}=([^;]*)`).exec(server)?.[1] ?? "") : server;
  const direct = value("ProxyOverride")
    .split(";")
    .filter((host) => host !== "<local>");
  return { mode: "manual", http: address("http"), https: address("https"), direct };
}

/** Lines such as `HTTPSProxy : proxy.firm.test`, and a numbered list of exceptions. */
export function proxyOfScutil(output: string): SystemProxy {
  const value = (key: string) => new RegExp(`^\\s*${key} : (.*)$`, "m").exec(output)?.[1]?.trim() ?? "";
  // Each scheme has its own switch, so an address that is still listed but switched off is left
  // out.
  const address = (scheme: string) =>
    value(`${scheme}Enable`) === "1" ? withPort(value(`${scheme}Proxy`), value(`${scheme}Port`)) : "";
  const [http, https] = [address("HTTP"), address("HTTPS")];
  if (!http && !https) return value("ProxyAutoConfigEnable") === "1" ? { mode: "script" } : NONE;
  // Takes the text up to the closing brace, across lines. Without a list there are no exceptions.
  const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(output)?.[1] ?? "";
  const direct = [...exceptions.matchAll(/^\s*\d+ : (.*)$/gm)].map(([, host = ""]) => host);
  return { mode: "manual", http, https, direct };
}

/**
 * A port that is missing, zero or not a number leaves the host alone, and an empty host stays
 * empty whatever the port.
 */
const withPort = (host = "", port = ""): string => (host && Number(port) > 0 ? `${host}:${port}` : host);
