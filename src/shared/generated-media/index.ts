/*
 * How a script that made pictures, films or speech says so. It prints a block, and leaves a record beside the files
 * for the case that nobody was reading:
 *   <generated_media type="image"><task_id>7</task_id><file path="/w/a.png" bytes="12" /></generated_media>
 */
import { decodeXml, escapeXml } from "../xml-text/index.ts";

export const GENERATED_ASSETS_FOLDER = "generated-assets";
export const MEDIA_RESULTS_FOLDER = ".tovix-results";
/** Beside the pieces of films: a record of each, with its `path`. */
export const FILM_PIECES_FOLDER = ".film-cache";

/** Set for each command of the engine's shell tool. */
export const ENGINE_SESSION_VARIABLE = "TOVIX_ENGINE_SESSION_ID";

/** Set for the scripts that a film starts. */
export const FILM_PIECE_VARIABLE = "TOVIX_FILM_PIECE";

export type GeneratedMediaKind = "image" | "video" | "speech";

export interface SavedMedia {
  readonly path: string;
  readonly bytes: number;
}

export interface MediaResultRecord {
  readonly type: GeneratedMediaKind;
  readonly provider: string;
  readonly taskId: string;
  /** The block as it was printed. */
  readonly content: string;
  readonly createdAt: number;
  /** Of the conversation that asked. Absent when the script was not started by the engine's shell tool. */
  readonly engineSessionId?: string | undefined;
}

export function generatedMediaBlock(
  kind: GeneratedMediaKind,
  taskId: string,
  files: readonly SavedMedia[],
): string {
  const escaped = (text: string) => escapeXml(text).replaceAll("'", "&apos;");
  return [
    `<generated_media type="${kind}">`,
    ...(taskId ? [`  <task_id>${escaped(taskId)}</task_id>`] : []),
    ...files.map(({ path, bytes }) => `  <file path="${escaped(path)}" bytes="${bytes}" />`),
    "</generated_media>\n",
  ].join("\n");
}

/** For those who are shown no media: the names of the files stand in the place of each block. */
export const mediaAsNames = (text: string): string =>
  text.replace(/<generated_media\b[^>]*>[\s\S]*?<\/generated_media>/g, (block) =>
    generatedMediaPaths(block)
      .map((path) => path.split(/[\\/]/).at(-1))
      .join("\n"),
  );

/** The paths of a text's `file` elements, decoded, each once. */
export function generatedMediaPaths(text: string): string[] {
  return [...new Set([...text.matchAll(/<file\s+path="([^"]+)"/g)].map(([, path = ""]) => decodeXml(path)))];
}
