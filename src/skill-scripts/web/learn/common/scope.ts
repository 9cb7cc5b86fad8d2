import path from "node:path";
import { isUrl } from "../../../../shared/addresses/index.ts";
import { mayOpenWhileLearning } from "../../../../shared/web-systems/index.ts";
import type { Flags, Terminal } from "../../../base/index.ts";
import { allowedDomainsOf } from "../../model/index.ts";

/** The system that is being learned. */
export interface Scope {
  readonly baseUrl: string;
  readonly allowedDomains: readonly string[];
}

export const SCOPE_FLAGS = ["base-url", "allow-domain", "allowlist"];

export function scopeOf(flags: Flags): Scope {
  const baseUrl = flags.required("base-url");
  return { baseUrl, allowedDomains: allowedDomainsOf(flags, baseUrl) };
}

export const domainFlags = ({ allowedDomains }: Pick<Scope, "allowedDomains">, flag = "--allow-domain") =>
  allowedDomains.flatMap((domain) => [flag, domain]);

export const optionalFlag = (flag: string, value: string) => (value ? [flag, value] : []);

/** Absolute. Empty when the flag is absent. */
export function fileOf(flags: Flags, name: string, { cwd }: Pick<Terminal, "cwd">): string {
  return flags.text(name) && path.resolve(cwd, flags.text(name));
}

/** The programs of learning lie in one folder. */
export const siblingProgram = ({ script }: Pick<Terminal, "script">, name: string) =>
  path.join(path.dirname(script), `${name}.cjs`);

/** The folder of the base URL is not judged: a system at "/pay/" or "/archive/" could not be learned at all. */
export function mayOpen(baseUrl: string, target: { url: string; text?: string; isLink?: boolean }): boolean {
  const folder = isUrl(baseUrl) ? new URL(".", baseUrl).href : "";
  const url = folder && target.url.startsWith(folder) ? `./${target.url.slice(folder.length)}` : target.url;
  return mayOpenWhileLearning({ ...target, url });
}
