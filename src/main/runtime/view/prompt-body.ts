/*
 * Turns one prompt of a view into the body that the engine receives. The text is offered for
 * staging first, and the result is then combined with the files, the guidance, the character
 * context and a model, where the turn's own model goes before the view's. Trouble with staging or
 * with the preset's file types is logged and worked around. A failure to build the body itself
 * reaches the caller.
 */
import { errorMessage, getLogger, isPlainRecord, redactSecrets } from "../../base/index.ts";
import {
  buildOpencodePromptBody,
  type CharacterApplicationReceipt,
  characterBuildFailureApplication,
  type OpencodePromptBody,
} from "../prompt/index.ts";
import type {
  EngineSessionViewOptions,
  EngineSessionViewServices,
  PromptModel,
  ViewPrompt,
} from "./types.ts";

const log = getLogger("opencode-server");
const failureText = (error: unknown) => redactSecrets(errorMessage(error));

type BodyServices = Pick<
  EngineSessionViewServices,
  "prompt" | "activePresetFilePartMimes" | "stageLargeInputText"
>;

/** Never throws: a failure in there must not block the prompt. */
export function reportCharacter(prompt: ViewPrompt, application: CharacterApplicationReceipt): void {
  try {
    prompt.onCharacterApplication?.(application);
  } catch (error) {
    log.warn("character application report failed: %s", failureText(error));
  }
}

/** Builds what goes to the engine for one prompt. */
export async function buildPromptBody(
  prompt: ViewPrompt,
  turnModel: PromptModel | null,
  options: EngineSessionViewOptions,
  services: BodyServices,
): Promise<OpencodePromptBody> {
  // Staging and the body builder get the same grade, so the two can't work from different ones.
  const grade = options.env.TOVIX_MODEL_CAPABILITY_GRADE ?? "";
  const text = await stageLargeText(prompt.text, options.cwd, grade, services);
  try {
    return await buildOpencodePromptBody(
      {
        text,
        files: prompt.files,
        workspace: options.cwd,
        sessionId: options.ownerSessionId,
        guidance: prompt.guidance,
        agent: options.agent,
        model: turnModel ?? options.model,
        maxSystemPromptChars: options.env.TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS,
        allowImageFileParts: prompt.allowImageFileParts === true,
        allowedFilePartMimes: filePartMimes(prompt, turnModel, services),
        characterContext: prompt.characterContext,
        capabilityGrade: grade,
      },
      services.prompt,
    );
  } catch (error) {
    // Without a character context there is no outcome to tell of. The report can't throw, so the
    // build error below still reaches the caller.
    if (prompt.characterContext)
      reportCharacter(prompt, characterBuildFailureApplication(prompt.characterContext));
    throw error;
  }
}

async function stageLargeText(
  text: string,
  cwd: string,
  grade: string,
  services: BodyServices,
): Promise<string> {
  try {
    const staged = await services.stageLargeInputText({ text, cwd, grade });
    // An answer that says staged but brings no text counts as not staged, or the prompt would lose
    // its words.
    return staged.staged && staged.text ? staged.text : text;
  } catch (error) {
    log.warn("large input could not be staged: %s", failureText(error));
    return text;
  }
}

function filePartMimes(
  prompt: ViewPrompt,
  turnModel: PromptModel | null,
  services: BodyServices,
): readonly string[] {
  // A list on the prompt wins even when it is empty, because an empty array is truthy: [] allows
  // nothing and asks neither the model nor the preset.
  if (prompt.allowedFilePartMimes) return prompt.allowedFilePartMimes;
  const capabilities = turnModel?.capabilities;
  if (isPlainRecord(capabilities) && Array.isArray(capabilities.filePartMimes)) {
    // The capabilities are untyped, so entries that aren't strings are dropped: ["image/png", 7]
    // becomes ["image/png"].
    return capabilities.filePartMimes.filter((mime) => typeof mime === "string");
  }
  try {
    return services.activePresetFilePartMimes();
  } catch (error) {
    log.warn("file types of the active model preset unknown: %s", failureText(error));
    return [];
  }
}
