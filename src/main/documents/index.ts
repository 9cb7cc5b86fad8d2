export { readCalendarFile } from "./calendar-file.ts";
export { type CutNumbers, findCutNumbers } from "./cut-numbers.ts";
export { documentFormatOf, isPicture } from "./document-format.ts";
export type { CommentPart, DocumentPart, RowPart, TableCell } from "./document-parts.ts";
export { createDocumentTranslator } from "./document-translator.ts";
export {
  type ExtractOptions,
  extractFileText,
  extractTexts,
  findMakers,
  findTurnedPictures,
  findUnseen,
  type RecognisedWord,
  readEveryPart,
  readFileContents,
  readParts,
  recogniseWords,
} from "./extract-text.ts";
export { type StagedInput, stageLargeInputText } from "./large-input.ts";
export {
  type MentionedFiles,
  mergeMentionedDocumentFiles,
  resolveMentionedDocumentFiles,
} from "./mentions.ts";
export { jpegOfPhonePhoto } from "./phone-photos.ts";
export { persistDocumentQueryIndex } from "./query-index.ts";
export { recognisedParts } from "./recognised-parts.ts";
export { withRecognisedText } from "./recognised-pictures.ts";
export type * from "./types.ts";
export { createVisionTranslator } from "./vision/vision-translator.ts";
