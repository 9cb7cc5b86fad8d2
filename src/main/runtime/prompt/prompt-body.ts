import {
  defuseLayerTags,
  extractUserOriginalRequest,
  hasLayeredEngineText,
  truncateSystemGuidance,
} from "../../engine-text/index.ts";
import { findOpenFiles, isKnownTo } from "../../files/index.ts";
import { extensionOf, givenName, givenPath, readAttachments } from "./attachment.ts";
import { buildAttachmentIndex, buildSkippedAttachmentNote } from "./attachment-notes.ts";
import { applyCharacterContextToBody, guideLimitBesideCharacter } from "./character-context.ts";
import { fileToPart } from "./file-part.ts";
import { isInlineTextExtension } from "./file-types.ts";
import { fileToTextAttachment } from "./inline-text.ts";
import type {
  AttachmentRecord,
  AttachmentSkip,
  FilePart,
  OpencodePromptBody,
  PromptBodyOptions,
  PromptServices,
} from "./types.ts";

/** A long text that the user pastes goes along as a file, also where it is all that they send. */
const WITHOUT_WORDS =
  "[The user wrote nothing beside what is attached. A pasted text among it may be their whole message, with the request in it.]";

/**
 * Builds what the engine gets for one prompt. An attachment that can't be read never fails it: the index in the
 * text names every attachment, with or without content.
 */
export async function buildOpencodePromptBody(
  options: PromptBodyOptions,
  services: PromptServices,
): Promise<OpencodePromptBody> {
  const attachments = readAttachments(options.files);
  const content = await readContents(attachments, options, services);
  const { workspace = "", sessionId = "" } = options;
  const isOpen = attachments.length > 0 ? findOpenFiles(workspace, sessionId) : () => true;
  const accessTo = async (file: string) => {
    if (isOpen(file)) return "open";
    return (await isKnownTo(workspace, file, sessionId)) ? "known" : "closed";
  };
  const isWordless = hasLayeredEngineText(options.text) && !extractUserOriginalRequest(options.text);
  const fromFiles = [
    isWordless ? WITHOUT_WORDS : "",
    await buildAttachmentIndex(attachments, services, accessTo),
    ...content.texts,
    await buildSkippedAttachmentNote(content.skips, accessTo),
  ];
  const text = [options.text, ...fromFiles.map(defuseLayerTags)].filter(Boolean).join("\n\n");
  const guide = (options.guidance ?? "").trim();
  const { providerID, modelID } = options.model ?? {};
  const body: OpencodePromptBody = {
    agent: options.agent || "build",
    parts: [...content.fileParts, { type: "text", text }],
    ...(guide && {
      system: truncateSystemGuidance(guide, guideLimitBesideCharacter(options), { intentText: options.text }),
    }),
    ...(isName(providerID) && isName(modelID) && { model: { providerID, modelID } }),
  };
  return applyCharacterContextToBody(body, options);
}

const isName = (value: unknown): value is string => typeof value === "string" && value !== "";

interface AttachmentContents {
  readonly texts: readonly string[];
  readonly fileParts: readonly FilePart[];
  readonly skips: readonly AttachmentSkip[];
}

async function readContents(
  attachments: readonly AttachmentRecord[],
  options: PromptBodyOptions,
  services: PromptServices,
): Promise<AttachmentContents> {
  const texts: string[] = [];
  const fileParts: FilePart[] = [];
  const skips: AttachmentSkip[] = [];
  const limits = {
    ...options,
    onSkip: (skip: AttachmentSkip) => void skips.push(skip),
    onNote: (note: string) => void texts.push(note),
  };
  // One after the other: the contents stay in the user's order, and only one file is read at a time.
  for (const attachment of attachments) {
    const skipsBefore = skips.length;
    const text = await fileToTextAttachment(attachment, limits, services);
    if (text !== null) texts.push(text);
    if (text !== null || skips.length > skipsBefore || staysAtItsPath(attachment)) continue;
    const part = await fileToPart(attachment, limits, services);
    if (part) fileParts.push(part);
  }
  return { texts, fileParts, skips };
}

/** A text file that was not inlined is read from its path, never sent a second way. */
function staysAtItsPath(attachment: AttachmentRecord): boolean {
  const path = givenPath(attachment);
  return (
    attachment.pathOnly === true ||
    (path !== "" && isInlineTextExtension(extensionOf(path, givenName(attachment))))
  );
}
