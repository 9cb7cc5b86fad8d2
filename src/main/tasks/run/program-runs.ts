import { readFileSync } from "node:fs";
import path from "node:path";
import { isFileUrl, isLoopbackUrl } from "../../../shared/addresses/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { escapeRegExp, textOf } from "../../../shared/values/index.ts";
import { localPathOf, statOrNull } from "../../base/index.ts";
import { programCallsOf } from "../../evidence/index.ts";

/** Larger files hold data. */
const MAX_CODE_BYTES = 1_000_000;
/** A word of a command that brings code along. */
const CODE = /[\s(){};]/;

/** These only ask servers. For another program, an address without a path may be the one at which it starts a server. */
const ASKS_SERVERS = /^(?:curl|wget)$/;
const HAS_PATH = /^[^/?]+[/?]/;
/** Up to the path, which code may put together. */
const ADDRESSES = /https?:\/\/[^\s/?#"'`$<>(){}\\]+/gi;

/**
 * Those of the programs that have run with a call: as a command, in a page that it opened, behind a server of this machine,
 * or as a part of another one. Only that server knows which files it hands out, so all of them count. `page` is what the browser
 * shows where the call does something there.
 */
export function programsRunBy({ input }: ToolRecord, programs: readonly string[], page = ""): string[] {
  if (programs.length === 0) return [];
  const calls = programCallsOf(readToolInput(input, "command"));
  const words = [
    ...[input?.script, input?.args].flat().map(textOf),
    ...calls.flatMap((call) => [...call.words, ...call.documents]),
  ];
  const url = textOf(input?.url);
  const addresses = [url, page, ...words, ...words.flatMap((word) => word.match(ADDRESSES) ?? [])];
  // Browsers and most others also take "localhost:8000".
  const asked = calls.flatMap(({ words: [program = "", ...rest] }) =>
    rest.filter((word) => ASKS_SERVERS.test(path.basename(program)) || HAS_PATH.test(word)),
  );
  if ([...addresses, ...[url, ...asked].map((address) => `http://${address}`)].some(isLoopbackUrl))
    return [...programs];
  const pages = addresses.filter(isFileUrl).map((page) => readCode(localPathOf(page)));
  const code = words.filter((word) => CODE.test(word));
  return withImported(
    programs.filter(
      (program) =>
        words.some((word) => names(word, path.basename(program))) ||
        pages.some((page) => loads(page, path.basename(program))) ||
        code.some((text) => imports(text, program)),
    ),
    programs,
  );
}

function withImported(running: readonly string[], programs: readonly string[]): string[] {
  const reached = new Set(running);
  for (const program of reached) {
    const others = programs.filter((other) => !reached.has(other));
    const code = others.length > 0 ? readCode(program) : "";
    for (const other of others) if (imports(code, other)) reached.add(other);
  }
  return [...reached];
}

const loads = (page: string, name: string): boolean => names(page, name) || names(page, encodeURI(name));

/** Most languages leave the ending of a file away. */
const imports = (code: string, program: string): boolean => names(code, path.parse(program).name);

const names = (text: string, name: string): boolean =>
  new RegExp(`(?<![\\p{L}\\p{N}_-])${escapeRegExp(name)}(?![\\p{L}\\p{N}_-])`, "u").test(text);

function readCode(file: string): string {
  const stats = statOrNull(file);
  return stats?.isFile() && stats.size <= MAX_CODE_BYTES ? readFileSync(file, "utf8") : "";
}
