/*
 * Turns what a model can't take into text, at two points. `chat.params` notes for each session
 * whether its model takes PDFs and pictures, and the hook after `read` looks that up to put an
 * instruction in the place of such an attachment. Apart from that, the transform rewrites file
 * parts of types that are not accepted: textual ones get their content, the others a notice. Both
 * hooks run in `failOpen`, so an error in them is only logged.
 */
import { readFile, stat } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import type { Plugin } from "@opencode-ai/plugin";
import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { omitMiddle } from "../omit-middle.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { isOff, limitSetting } from "../settings.ts";

/** What models take as it is, and what the engine converts itself. */
const ACCEPTED = /^(?:image\/|(?:application\/pdf|text\/plain|application\/x-directory)$)/i;
/**
 * The second half is sought between word boundaries anywhere in the type: `application/ld+json`
 * counts, but `openxmlformats` in the types of Office files doesn't, since no boundary stands
 * before its `xml`.
 */
const TEXTUAL =
  /^text\/|\b(?:json|xml|ya?ml|ndjson|jsonl|javascript|ecmascript|csv|tsv|toml|ini|graphql|sql|html|markdown|x-www-form-urlencoded)\b/i;
const FENCE = "```";
/** The engine would have the model tell the user of each file that it can't see. Pages of scans can be looked at all the same. */
const NO_PDF =
  '[Tovix: `read` shows you no PDF. `node "$TOVIX_EXTRACT_SCRIPT" --text FILE` gives its text, also of scanned pages. If you can ' +
  "see pictures, the PDF skills have a script that makes one of each page, and `read` shows these.]";
/** Guides have the pages of each new document looked at. */
const NO_PICTURE =
  "[Tovix: `read` shows you no pictures, since this model can't see them. Of a document that you have made, open no more pages: " +
  "check its text, and say in one sentence of your answer that you have not seen how it looks. What another picture shows, the " +
  "skill `tovix-vision` puts into words.]";

/** One file part that the model service refuses would fail every later turn and compaction, so it becomes text. */
export const FilePartTextCoercionPlugin: Plugin = async () => {
  const limit = limitSetting("TOVIX_FILEPART_TEXT_MAX_CHARS", 32_000, 4000);
  /** By engine session. */
  const models = new RecentlyUsed<{ pdf: boolean; image: boolean }>(50, () => ({ pdf: true, image: true }));
  return {
    async "chat.params"({ sessionID, agent, model }) {
      const { pdf, image } = model.capabilities.input;
      // A smaller model names the conversation.
      if (agent !== "title") Object.assign(models.use(sessionID), { pdf, image });
    },

    "tool.execute.after": failOpen(async ({ tool, sessionID }, result) => {
      if (tool !== "read") return;
      // Until `chat.params` has told of a session, both kinds count as taken and the result stays
      // as it is.
      const takes = models.use(sessionID);
      const types = recordsOf(fieldsOf(result).attachments).map(({ mime }) => textOf(mime));
      const isPdf = types.includes("application/pdf");
      const isPicture = types.some((type) => type.startsWith("image/"));
      if ((isPdf && !takes.pdf) || (isPicture && !takes.image))
        Object.assign(result, { output: isPdf ? NO_PDF : NO_PICTURE, attachments: [] });
    }),

    "experimental.chat.messages.transform": failOpen(async (_input, { messages }) => {
      if (isOff("TOVIX_FILEPART_COERCE")) return;
      for (const { parts } of messages) {
        for (const part of parts) {
          if (part.type === "file" && !ACCEPTED.test(part.mime)) await coercePart(part, limit);
        }
      }
    }),
  };
};

/**
 * Changes the part itself and returns nothing, so the messages that the engine passed in carry the
 * text.
 */
async function coercePart(part: LooseRecord, limit: number): Promise<void> {
  const mime = textOf(part.mime);
  const title = `Attached ${mime || "file"}: ${textOf(part.filename) || "attachment"}`;
  // With a limit of 32,000 a file may have 256,000 bytes; what is longer than the limit then loses
  // its middle in `boundText`. An error while reading leaves the content empty, which leads to the
  // notice.
  const content = TEXTUAL.test(mime) ? await extractText(textOf(part.url), limit * 8).catch(() => "") : "";
  part.type = "text";
  part.text = content
    ? `[${title}]\n\n${FENCE}\n${boundText(content, limit)}\n${FENCE}`
    : `[${title} — not inlined as a raw file part because the model does not accept this file type. Ask to open it with file tools if a source path is available.]`;
  for (const name of ["mime", "url", "filename"]) delete part[name];
}

async function extractText(url: string, maxBytes: number): Promise<string> {
  // `maxBytes` isn't held against a data URL, whose content is in memory already.
  if (url.startsWith("data:")) {
    const comma = url.indexOf(",");
    if (comma < 0) return "";
    const data = url.slice(comma + 1);
    // Without `;base64` before the comma the data is percent-encoded: `data:,a%2Cb` gives `a,b`.
    return /;base64/i.test(url.slice(0, comma))
      ? Buffer.from(data, "base64").toString()
      : decodeURIComponent(data);
  }
  const isFileUrl = url.startsWith("file://");
  if (!isFileUrl && !url.startsWith("/")) return "";
  const file = isFileUrl ? fileURLToPath(url) : url;
  const found = await stat(file);
  // The size is checked before anything is read. A folder or a larger file gives an empty text,
  // and so the notice.
  return found.isFile() && found.size <= maxBytes ? readFile(file, "utf8") : "";
}

const boundText = (text: string, limit: number) =>
  omitMiddle(text, limit, 200, (omitted) => `[… ${omitted} chars omitted to keep the model context small …]`);
