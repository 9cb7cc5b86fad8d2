export * from "./notice-policy.ts";
export * from "./timeline.ts";
export * from "./timeline-activity.ts";
export type * from "./timeline-entries.ts";
export {
  buildToolPreviewLabel,
  looksLikeJsonPreview,
  MEDIA_PREVIEW_LABELS,
  type MediaPreviewLabels,
  mediaGenerationPreview,
  toolPreview,
} from "./timeline-tool-preview.ts";
export * from "./tool-input.ts";
export * from "./tool-result-display.ts";
