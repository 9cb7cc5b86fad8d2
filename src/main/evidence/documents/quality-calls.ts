import { picturesFolder } from "../../../shared/blackened-files/index.ts";
import type { ArtifactDeliveryCheck, ToolRecord } from "../../../shared/records/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { parseShellCommand } from "../../tools/index.ts";
import { fileNameOf } from "../ledger/paths.ts";
import { hasSucceeded, reportsFailure, toolResultText } from "../ledger/tool-outcome.ts";
import { collectImagePaths, normalizedPath, visualCoverage } from "./page-images.ts";

const MAX_SCANNED_CHARS = 65_536;

const RENDER_COMMAND =
  /render_document\.(?:cjs|py)|convert_pdf_to_images\.py|pdftoppm\b|soffice.{0,160}--convert-to\s+pdf/i;
const RECALCULATION_COMMAND = /recalc\.(?:cjs|py)|formula.{0,80}recalc/i;
const VISION_COMMAND = /\bvision\.cjs\b/i;
const IMAGE_TOOL = /(?:^|_)(?:read|view_image|vision|inspect_image|open_image)(?:_|$)/i;

const DRAWN_PAGE = new RegExp(`/${picturesFolder("")}[0-9a-f]{8}/`);

/** A successful tool call, as far as it can tell of a document's checks. */
export interface QualityCall {
  readonly command: string;
  readonly output: string;
  readonly openedImages: readonly string[];
}

export function qualityCallsOf(tools: readonly ToolRecord[]): QualityCall[] {
  return tools
    .filter((tool) => hasSucceeded(tool) && !reportsFailure(tool))
    .map(({ name = "", input, result }) => {
      const command = readToolInput(input, "command").slice(0, MAX_SCANNED_CHARS);
      const shown = IMAGE_TOOL.test(name) ? input : VISION_COMMAND.test(command) && argumentsOf(command);
      const output = toolResultText(result).slice(0, MAX_SCANNED_CHARS);
      return { command, output, openedImages: collectImagePaths(shown) };
    });
}

function argumentsOf(command: string): string[] {
  return parseShellCommand(command)
    .pipelines.flat()
    .flatMap(({ words, documents }) => [...words, ...documents]);
}

const names = (text: string, document: string): boolean =>
  normalizedPath(text).includes(fileNameOf(normalizedPath(document)));

/** Only what was run counts: a guide that was read names these commands too. */
const runsOn = ({ command, output }: QualityCall, program: RegExp, document: string): boolean =>
  program.test(command) && names(`${command}\n${output}`, document);

export const wasRecalculated = (document: string, calls: readonly QualityCall[]): boolean =>
  calls.some((call) => runsOn(call, RECALCULATION_COMMAND, document));

export type Rendering = Pick<ArtifactDeliveryCheck["checks"], "pageCount" | "visual">;

const isPageOf =
  (digests: readonly string[]) =>
  (image: string): boolean =>
    digests.some((digest) => image.includes(`/${picturesFolder(digest)}/`));

/** The same command may name photos too, such as those that it has put into the document. */
function pagesIn(images: readonly string[]): readonly string[] {
  const pages = images.filter((image) => DRAWN_PAGE.test(image));
  return pages.length > 0 ? pages : images;
}

/**
 * A command may draw several documents, and has a report about each. Those without pictures may count the pages of others. Where none
 * names this document, any may be about it.
 */
function reportsOn(document: string, digests: readonly string[], output: string): readonly string[] {
  const drawn = output.split(/^(?=\{)/m).filter((report) => collectImagePaths(report).length > 0);
  const own = drawn.filter(
    (report) => names(report, document) || collectImagePaths(report).some(isPageOf(digests)),
  );
  return [own, drawn].find(({ length }) => length > 0) ?? [output];
}

/** Whether a page of a document was looked at that held one of these. */
export const wasSeen = (digests: readonly string[], calls: readonly QualityCall[]): boolean =>
  calls.some(({ openedImages }) => openedImages.some(isPageOf(digests)));

/**
 * A rendering whose pages were looked at, else the last one. A mended document is rendered again, with other pages. That of
 * another document counts where it held one of the `digests`.
 */
export function bestRendering(
  document: string,
  calls: readonly QualityCall[],
  digests: readonly string[] = [],
): Rendering | undefined {
  const renderings = calls.flatMap((call, position) => {
    const reports = reportsOn(document, digests, call.output);
    const images = distinct(reports.flatMap(collectImagePaths));
    const isWhole = RENDER_COMMAND.test(call.command);
    // Whatever has made a copy may show those of its pages that need a look.
    const rendered = isWhole ? pagesIn(images) : images.filter(isPageOf(digests));
    if (!rendered.some(isPageOf(digests)) && !runsOn(call, RENDER_COMMAND, document)) return [];
    const counted = isWhole && /\b(?:pages|pageCount)["']? *[:=] *(\d+)/i.exec(reports.join(""))?.[1];
    const pageCount = Number(counted) || rendered.length;
    const opened = distinct(calls.slice(position).flatMap(({ openedImages }) => openedImages));
    return [{ pageCount, visual: visualCoverage(rendered, opened, pageCount) }];
  });
  return renderings.findLast(({ visual }) => visual.ok) ?? renderings.at(-1);
}
