/*
 * Reads from a request which content operation it asks for, on which kinds of source, and whether
 * that makes a content task. Kinds come from the attachments and from words in the text. The
 * operation is chosen first, then the signs of a source and of a command decide the route, and an
 * empty route makes the intent inactive while its other findings are still reported.
 */
import type {
  Attachment,
  ContentOperation,
  ContentTaskIntent,
  SourceKind,
} from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { extensionOf, namesThatHold, type TaskRequest } from "./request.ts";
import { CONTENT_WORDS as WORDS } from "./words/index.ts";

/** The first row that fits a file gives its kind. */
const FILE_KINDS: readonly { kind: SourceKind; extensions: RegExp; mediaType?: RegExp }[] = [
  { kind: "image", extensions: /^\.(png|jpe?g|gif|webp|bmp|tiff?|heic|svg)$/, mediaType: /^image\/(?!svg)/ },
  { kind: "pdf", extensions: /^\.pdf$/, mediaType: /^application\/pdf$/ },
  { kind: "spreadsheet", extensions: /^\.(xls[xm]?|[ct]sv)$/ },
  { kind: "presentation", extensions: /^\.(pptx?|odp)$/ },
  { kind: "document", extensions: /^\.(docx?|odt|rtf|txt|md|html|xml)$/ },
  { kind: "audio", extensions: /^\.(mp3|wav|m4a|aac|flac|ogg)$/, mediaType: /^audio\// },
  { kind: "video", extensions: /^\.(mp4|mov|mkv|avi|webm)$/, mediaType: /^video\// },
];

/**
 * Mentioned kinds come out in this order and not in that of the text: "把这份合同转成PDF" gives pdf
 * before document.
 */
const SOURCE_KINDS = ["image", "pdf", "document", "spreadsheet", "presentation", "audio", "video"] as const;
const MEDIA_KINDS: readonly SourceKind[] = ["image", "audio", "video"];
/** Of several operations that a request names, the first wins. */
const OPERATIONS = ["convert", "modify", "create", "extract", "understand"] as const;
const PRODUCING: readonly ContentOperation[] = ["convert", "modify", "create"];
/**
 * At most 40 characters, and fewer if the line ends sooner, as the dot does not match a line
 * break.
 */
const TARGET_WINDOW = /^.{0,40}/;

/**
 * The image flag is ignored for an SVG media type, but a file ending in .svg still becomes an
 * image through the table. Without a fitting extension or media type the result is undefined, and
 * the caller leaves the file out.
 */
function sourceKindForFile(file: Attachment): SourceKind | undefined {
  const type = (file.mime || file.type || "").toLowerCase();
  if (file.isImage && type !== "image/svg+xml") return "image";
  const extension = extensionOf(file);
  return FILE_KINDS.find(({ extensions, mediaType }) => extensions.test(extension) || mediaType?.test(type))
    ?.kind;
}

const mentionedKinds = (text: string): SourceKind[] =>
  SOURCE_KINDS.filter((kind) => WORDS[kind].occursIn(text));

/** What is to come out stands right after the word that asks for it. */
function inferTargetKinds(text: string): SourceKind[] {
  const cue = WORDS.outputTarget.firstIn(text);
  // In "把这份合同转成PDF" only "PDF" follows the cue, so the contract is no target. Without a cue, or
  // with nothing after it on its line, the whole text is searched.
  return mentionedKinds((cue && TARGET_WINDOW.exec(text.slice(cue.end))?.[0]) || text);
}

/**
 * Reading needs a source to point at, while producing needs a command or an anchor. One media kind
 * is enough for the media route, so image together with document gives media_generation.
 */
function routeForIntent(
  operation: ContentOperation,
  kinds: readonly SourceKind[],
  { pointsAtSource, isAnchored, isCommand }: Record<"pointsAtSource" | "isAnchored" | "isCommand", boolean>,
): ContentTaskIntent["routeTaskType"] {
  if (operation === "unknown" || !kinds.length) return "";
  if (!PRODUCING.includes(operation)) return pointsAtSource ? "content_extraction" : "";
  if (!isCommand && !isAnchored) return "";
  return kinds.some((kind) => MEDIA_KINDS.includes(kind)) ? "media_generation" : "document_work";
}

function selectOperation({ text, holdsItsSource }: TaskRequest, hasAttachment: boolean) {
  const named = OPERATIONS.find((operation) => WORDS[operation].occursIn(text));
  // Neither "How do I create a PDF?" nor a pasted text to be corrected asks for a file.
  const wantsWords = WORDS.howTo.firstIn(text)?.start === 0 || (holdsItsSource && named === "modify");
  // An attachment overrides this: there is then a file to work on, so the named operation stands.
  if (wantsWords && !hasAttachment) return undefined;
  // "Make a summary of this PDF" asks for words, "… as a Word file" for a file.
  const makesWords =
    WORDS.asksForWords.occursIn(text) && !WORDS.fileOutput.occursIn(WORDS.sourceAnchor.replaceIn(text, " "));
  // The source is blanked before the search for a file output, or "this PDF" would itself count as
  // one. Undefined lets the caller fall back to understanding the source.
  return makesWords ? undefined : named;
}

export function inferContentTaskIntent(request: TaskRequest): ContentTaskIntent {
  const { text, files, holdsItsSource } = request;
  const attachmentKinds = distinct(files.flatMap((file) => sourceKindForFile(file) ?? []));
  const mentioned = mentionedKinds(text);
  const hasAttachment = attachmentKinds.length > 0;
  const named = selectOperation(request, hasAttachment);
  const asksAboutSource = hasAttachment || (mentioned.length > 0 && WORDS.sourceQuestion.occursIn(text));
  // With no operation named, an attachment or a question about a mentioned kind means reading; a
  // kind that is merely mentioned leaves it unknown.
  const operation = named ?? (asksAboutSource ? "understand" : "unknown");
  const produces = PRODUCING.includes(operation);
  const sourceKinds = distinct([...attachmentKinds, ...mentioned]);

  const namesSource = WORDS.sourceAnchor.occursIn(text);
  // "What is a clause of a contract?" speaks of content, yet there is nothing to read.
  const pointsAtSource = hasAttachment || (namesSource && !holdsItsSource);
  const hasExplicitAnchor = namesSource || WORDS.contentTarget.occursIn(text);
  const isAnchored = hasAttachment || hasExplicitAnchor;
  const isCommand = WORDS.command.occursIn(text);
  // A screenshot of a failure is evidence of it, and not something to edit.
  const isEngineeringOnly =
    !hasExplicitAnchor &&
    (WORDS.diagnostic.occursIn(text) || (!hasAttachment && WORDS.engineering.occursIn(text)));
  const route = isEngineeringOnly
    ? ""
    : routeForIntent(operation, sourceKinds, { pointsAtSource, isAnchored, isCommand });
  // An attachment alone makes a routed intent certain. Without one, both an anchor in the text and
  // a named operation are needed, so a bare command reaches only medium.
  const isSure = hasAttachment || (hasExplicitAnchor && named !== undefined);
  // The output mode does not depend on the route alone: an attachment always gives "open", even
  // for an inactive intent, and a producing command without a route still gives "artifact".
  return {
    schemaVersion: 1,
    active: route !== "",
    operation,
    sourceKinds,
    attachmentKinds,
    targetKinds: produces ? inferTargetKinds(text) : [],
    outputMode: hasAttachment
      ? "open"
      : produces && !isEngineeringOnly && (route || isCommand)
        ? "artifact"
        : "answer",
    confidence: !route ? "low" : isSure ? "high" : "medium",
    routeTaskType: route,
    reasonCodes: namesThatHold({
      attachment_type: hasAttachment,
      referenced_source_type: mentioned.length > 0,
      [named ? `operation_${named}` : "attachment_default_understanding"]: true,
      source_anchored: isAnchored,
      engineering_context_preserved: isEngineeringOnly,
    }),
  };
}
