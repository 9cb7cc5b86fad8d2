import { TEXT_FILE_EXTENSIONS } from "../../../shared/text-files/index.ts";
import { extensionOf, isArchiveFilePath } from "../../files/index.ts";
import KINDS from "./kinds.json" with { type: "json" };

export type FileKind = keyof typeof KINDS;

/** How a file of some kind is best read. */
export interface ReadingRoute {
  /** Only for the kinds that an index knows by their metadata alone. */
  readonly indexPolicy?: string;
  readonly requiredPacks?: readonly string[];
  readonly recommendedActions: readonly string[];
}

const LARGE_TEXT_ROUTE: ReadingRoute = { recommendedActions: ["sample", "extract-range", "index"] };

const KIND_OF_EXTENSION = new Map<string, FileKind>([
  ...Array.from(TEXT_FILE_EXTENSIONS, (extension) => [extension, "text"] as const),
  ...Object.entries(KINDS).flatMap(([kind, { extensions }]) =>
    extensions.map((extension) => [extension, kind as FileKind] as const),
  ),
]);

/** Looks at the first bytes for an archive only: whether a file is text takes an inspection. */
export function kindOfFile(filePath: string): FileKind {
  return isArchiveFilePath(filePath) ? "archive" : (KIND_OF_EXTENSION.get(extensionOf(filePath)) ?? "binary");
}

export function routeOf(kind: FileKind, large: boolean): ReadingRoute {
  return kind === "text" && large ? LARGE_TEXT_ROUTE : KINDS[kind].route;
}
