import type { Attachment } from "../../../shared/records/index.ts";
import type { CompiledCharacterContext } from "../../character-worlds/index.ts";
import type { ExpressionProfile, RoleActivationContract } from "../../engine-text/index.ts";

/** An attachment, or one of an outside caller, who may have other names for the same things. */
export type AttachmentRecord = Readonly<
  Attachment & { filePath?: string; filename?: string; mimeType?: string; mediaType?: string }
>;

/** What a prompt needs of the area that owns files. The composition root fills it in. */
export interface PromptServices {
  /** The user's original while it can be read, else the staged copy; "" for an attachment without a path. */
  resolveLiveFilePath(attachment: AttachmentRecord): string;
  isArchiveFilePath(path: string): boolean;
}

export interface FilePart {
  readonly type: "file";
  readonly mime: string;
  readonly filename?: string;
  readonly url: string;
}

export interface TextPart {
  readonly type: "text";
  readonly text: string;
}

/** The body that the engine's prompt endpoint takes. Exactly one text part, always the last. */
export interface OpencodePromptBody {
  readonly agent: string;
  readonly parts: readonly (FilePart | TextPart)[];
  readonly system?: string;
  readonly model?: { readonly providerID: string; readonly modelID: string };
}

export interface PromptBodyOptions {
  readonly text: string;
  readonly files?: readonly unknown[] | null;
  /** In which the agent's tools run. */
  readonly workspace?: string;
  /** The conversation, to which what it has written itself is open. */
  readonly sessionId?: string;
  /** The conversation's guide. */
  readonly guidance?: string | null;
  /** Without one the engine's "build" agent runs the prompt. */
  readonly agent?: string | null;
  readonly model?: { readonly providerID?: unknown; readonly modelID?: unknown } | null;
  /** As the environment gives it; what is no number above 0 means no limit. */
  readonly maxSystemPromptChars?: string | number | null;
  readonly allowImageFileParts?: boolean;
  /** MIME types that the model takes as raw file parts. Without them only images travel. */
  readonly allowedFilePartMimes?: readonly string[] | null;
  readonly maxInlineFileBytes?: number;
  readonly maxTextAttachmentChars?: number;
  readonly characterContext?: unknown;
  /** Decides by itself whether the model's channel may carry a character context. */
  readonly characterContextSupport?: boolean;
  readonly capabilityGrade?: string | null;
  readonly providerCapabilities?: unknown;
}

/** An attachment that was not sent as content. The reason is for the engine. */
export interface AttachmentSkip {
  readonly path: string;
  readonly filename: string;
  readonly size?: number;
  readonly reason: string;
}

/** A compiled context that a prompt can take: it has a role. */
export type RoleContext = CompiledCharacterContext & { readonly activationContract: RoleActivationContract };

export type CharacterBypassReason =
  "activation_invalid" | "provider_unsupported" | "prompt_budget_exhausted" | "request_build_failed";

/** What became of a turn's character context. */
export type CharacterApplicationReceipt =
  | { readonly status: "native" }
  | {
      readonly status: "applied";
      readonly revisionId: string;
      readonly expressionProfile: ExpressionProfile;
      readonly activationFingerprint: string;
      readonly narrativeFingerprint: string;
    }
  | {
      readonly status: "bypassed";
      readonly reason: CharacterBypassReason;
      readonly revisionId?: string;
      readonly expressionProfile?: ExpressionProfile;
    };
