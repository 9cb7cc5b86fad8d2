/*
 * Maps one lorebook entry of a character card to a plain record for the world-book model. Two
 * readers, one for the entry and one for its extensions, supply the values; the tables in
 * ENTRY_FIELDS say which keys feed which setting. Decorators are compiled out of the content and
 * reported through the mapping. Whatever no setting took is gathered last, so the order of the
 * steps matters.
 */
import { type LooseRecord, listOf, textOf } from "../../../../shared/values/index.ts";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  stripExecutableKeys,
} from "../../plain-data/index.ts";
import { compileWorldBookDecorators, type DecoratorReportItem } from "../../world-books/index.ts";
import type { CardMapping } from "../card-mapping.ts";
import type { ReportSection } from "../types.ts";
import {
  anyString,
  bool,
  type Converter,
  ENTRY_FIELDS,
  entryId,
  type FieldSource,
  RESERVED_ENTRY_KEYS,
  STRUCTURAL_ENTRY_KEYS,
} from "./book-fields.ts";
import { SourceReader } from "./source-reader.ts";

/** One entry of a card's book as input for the world-book model. The card's pointer must stand at the entry. */
export function mapEntry(entry: JsonObject, mapping: CardMapping): LooseRecord {
  const own = new SourceReader(entry, mapping, STRUCTURAL_ENTRY_KEYS);
  // Extensions that are no object are read as empty, so the settings fall back on the entry's own
  // keys; mapExtensions reports the bad value.
  const extended = new SourceReader(isJsonObject(entry.extensions) ? entry.extensions : {}, mapping);
  // The pointer moves into extensions for the length of the read, so that reports name the place
  // the value came from.
  const read: ReadSource = ({ scope, key }, convert) =>
    scope === "entry"
      ? own.read(key, convert)
      : mapping.pointer.at("extensions", () => extended.read(key, convert));

  // The spreads run from top to bottom. Both calls of takeUnmapped must follow mapSettings, or
  // keys that it has yet to read would count as unmapped.
  return {
    ...mapStructure(own, mapping),
    ...mapSettings(read),
    ...mapExtensions(entry.extensions, extended, mapping),
    ...own.takeUnmapped(RESERVED_ENTRY_KEYS),
  };
}

type ReadSource = (source: FieldSource, convert: Converter) => JsonValue | undefined;

function mapStructure(entry: SourceReader, mapping: CardMapping): LooseRecord {
  const id = entry.read("id", entryId);
  const content = mapContent(entry.read("content", anyString) ?? "", mapping);
  const enabled = entry.read("enabled", bool);
  const disabled = entry.read("disable", bool);
  // A usable enabled wins over disable, even if both are true. With disable alone set to true the
  // entry is off, and with neither it is on.
  return { ...(id !== undefined && { id }), ...content, enabled: enabled ?? !disabled };
}

function mapContent(rawContent: string, mapping: CardMapping): LooseRecord {
  const { content, directives, inert, applied, reports } = compileWorldBookDecorators(rawContent);
  // Content without decorators yields no decorators member at all, not an empty one.
  if (reports.length === 0) return { content };
  for (const item of reports) {
    mapping.budget.consume();
    mapping.pointer.at("content", () => mapping.classify(sectionOfDecorator(item), item.index));
  }
  return {
    content,
    decorators: { directives, inert, applied },
    ...(inert.length > 0 && { preservedDecorators: inert.map(({ line }) => line) }),
  };
}

function sectionOfDecorator({ status, reason }: DecoratorReportItem): ReportSection {
  if (status === "applied") return "supported";
  // Unknown decorators are kept as inert text; one that failed for another reason is reported as
  // invalid.
  return reason === "unknown_decorator" ? "preservedInert" : "ignoredInvalid";
}

function mapSettings(read: ReadSource): LooseRecord {
  const activation = mapSection("activation", read);
  const insertion = mapSection("insertion", read);
  const recursion = mapSection("recursion", read);

  for (const scope of ["entry", "extensions"] as const)
    if (read({ scope, key: "useProbability" }, bool) === false) activation.probability = 100;
  // Many cards set `use_regex` on every entry, over plain words. An entry with patterns never activates here.
  if (activation.useRegex) activation.useRegex = holdsPattern(activation);
  // A level of 0 sets no delay, while true arrives here as 1 and does.
  if (recursion.recursionLevel) recursion.delayUntilRecursion = true;

  const sections = Object.entries({ activation, insertion, recursion });
  return Object.fromEntries(sections.filter(([, section]) => Object.keys(section).length > 0));
}

/** A source after the one that wins is not read, and so counts as unmapped. */
function mapSection(name: keyof typeof ENTRY_FIELDS, read: ReadSource): LooseRecord {
  const section: LooseRecord = {};
  for (const [target, convert, ...sources] of ENTRY_FIELDS[name]) {
    for (const source of sources.flat()) {
      const value = read(source, convert);
      // Only undefined moves on to the next source; false and 0 are values and win. A depth of "4"
      // as text on the entry is unusable, so a numeric depth in extensions is taken.
      if (value === undefined) continue;
      section[target] = value;
      break;
    }
  }
  return section;
}

/**
 * At least one character must stand between the slashes, and the s flag lets it be a line break.
 */
const BETWEEN_SLASHES = /^\/.+\/[a-z]*$/s;
/**
 * The full stop is left out on purpose of plain words: "Mr. Smith" does not count as a pattern.
 */
const PATTERN_CHARACTER = /[\\^$*+?()[\]{}|]/;

function holdsPattern({ primaryKeys, secondaryKeys }: LooseRecord): boolean {
  const keys = [...listOf(primaryKeys), ...listOf(secondaryKeys)].map(textOf);
  return keys.some((key) => BETWEEN_SLASHES.test(key) || PATTERN_CHARACTER.test(key));
}

/** The whole of `extensions` is kept, also the members that were mapped. */
function mapExtensions(
  extensions: JsonValue | undefined,
  reader: SourceReader,
  mapping: CardMapping,
): LooseRecord {
  if (extensions === undefined) return {};
  mapping.budget.consume();
  if (!isJsonObject(extensions)) {
    mapping.classify("ignoredInvalid", "extensions");
    return {};
  }
  // The result is not used, because the extensions are kept whole below.
  mapping.pointer.at("extensions", () => reader.takeUnmapped());
  return { preservedExtensions: stripExecutableKeys(extensions) };
}
