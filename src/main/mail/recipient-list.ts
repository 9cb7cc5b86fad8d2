import path from "node:path";
import { spellCorrespondents, usualAddress } from "../../shared/addresses/index.ts";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import { textOf } from "../../shared/values/index.ts";
import { realPathOf, statOrNull } from "../base/index.ts";
import { findPrivatePlaces, readTextIfAny } from "../files/index.ts";
import { isMailAddress } from "./addresses.ts";

/** Thousands of addresses. */
const MAX_BYTES = 512 * 1024;

interface RecipientList {
  readonly path: string;
  /** Without the empty ones. */
  readonly lines: number;
  /** Each once, with the lines that name nobody, as a call could have written them out. */
  readonly recipients: string;
  /** How many lines name an address once more. */
  readonly repeated: number;
}

/**
 * A model that writes out hundreds of addresses leaves some out, so a call may name a text file instead, with one recipient on each line.
 * Null for anything else.
 */
export function readRecipientList(named: unknown): RecipientList | null {
  const file = textOf(named).trim();
  const stats = path.isAbsolute(file) ? statOrNull(file) : null;
  if (!stats?.isFile() || stats.size > MAX_BYTES || isPrivate(file)) return null;
  const lines = readTextIfAny(file)
    .split(/[\r\n\ufeff]+/)
    .map((line) => line.trim())
    .filter(Boolean);
  const people = lines.map(personIn).filter(({ address }) => isMailAddress(address));
  // Any other file would tell its words in the refusal of what is no address.
  if (people.length === 0) return null;
  const byAddress = new Map(people.map((one) => [one.address.toLowerCase(), one]));
  const others = lines.filter((line) => !isMailAddress(personIn(line).address));
  return {
    ...{ path: file, lines: lines.length, repeated: people.length - byAddress.size },
    recipients: [spellCorrespondents([...byAddress.values()]), ...others].join(", "),
  };
}

/** `Ann Berg <ann@example.test>`, or the address alone. */
function personIn(line: string) {
  const [, name = "", address = line] = /^(.*?)\s*<([^<>]*)>$/.exec(line) ?? [];
  return { name: name.replace(/^"(.*)"$/, "$1"), address: usualAddress(address.trim()) };
}

function isPrivate(file: string): boolean {
  const { places } = findPrivatePlaces(path.parse(file).root);
  return places.some((place) => isPathIn(place, realPathOf(file)));
}
