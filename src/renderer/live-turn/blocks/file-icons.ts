import archive from "lucide-static/icons/file-archive.svg?raw";
import code from "lucide-static/icons/file-code.svg?raw";
import picture from "lucide-static/icons/file-image.svg?raw";
import sound from "lucide-static/icons/file-music.svg?raw";
import film from "lucide-static/icons/file-play.svg?raw";
import sheet from "lucide-static/icons/file-spreadsheet.svg?raw";
import text from "lucide-static/icons/file-text.svg?raw";
import slides from "lucide-static/icons/presentation.svg?raw";
import type { ResultBlock } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { icon } from "../../base/index.ts";
import { inferArtifactType } from "../view/index.ts";

const BY_TYPE: Readonly<Record<string, string>> = { image: picture, video: film, audio: sound, html: code };

const BY_EXTENSION: readonly (readonly [pattern: RegExp, drawing: string])[] = [
  [/\.(?:xlsx?|csv|tsv|ods)$/i, sheet],
  [/\.(?:pptx?|odp|key)$/i, slides],
  [/\.(?:zip|gz|tgz|tar|7z|rar)$/i, archive],
  [/\.(?:json|xml|ya?ml|[cm]?[jt]sx?|py|java|go|rs|cpp|sh|sql|css)$/i, code],
];

export function fileIcon(block: ResultBlock): Element {
  const name = textOf(block.path) || textOf(block.fileName);
  const ofExtension = BY_EXTENSION.find(([pattern]) => pattern.test(name))?.[1];
  return icon(BY_TYPE[inferArtifactType(block)] ?? ofExtension ?? text);
}
