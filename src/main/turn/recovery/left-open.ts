/*
 * Starts a background turn that has the assistant close files an earlier request left open. It
 * borrows that request's options, puts its own instruction in place of the words, and turns every
 * failure into a logged warning.
 */
import { errorMessage, getLogger } from "../../base/index.ts";
import type { TurnCore } from "../model/index.ts";
import { instructionLanguage } from "./corrective-hints.ts";
import { requestOfTurn } from "./repeated-request.ts";

/**
 * isSecondPass counts this kind, so the turn also gets the second-pass text in its engine layer.
 */
export const CLOSES_FILES = "close_private_files";

const REQUEST = {
  en: "[system correction] With the request before this one, the user wants files of theirs kept from everybody else, and you have closed none. Do now what your rules say of what is kept private: name these files on `.ignore`. Do nothing else of that request again. Then tell the user in one sentence, in their language, what is closed now. If it was closed already, or the user meant something else, change nothing and say only that.",
  zh: "[系统纠正] 用户在上一条请求中希望自己的某些文件不让其他任何人看到，而你一个也没有关闭。现在照规则中关于保密内容的说明去做：把这些文件写进 `.ignore`。不要重做那条请求的其他部分。然后用用户的语言，以一句话说明现在关闭了什么。如果早已关闭，或用户另有所指，就不要改动，只说明这一点。",
};

/** Has the assistant close what the user wanted nobody to see, behind whatever waits. Never rejects. */
export async function closeLeftOpen(core: TurnCore, sessionId: string, turnId: string): Promise<void> {
  try {
    const language = instructionLanguage(core._modelRecipes());
    // The spread has to come first: the fields after it override the earlier turn's
    // repeatedTurnId, required tools and expected paths, while its limits and sourceTurnId stay.
    // If no request is found, it adds nothing.
    const result = await core.sendUserMessage(sessionId, "Close private files", [], {
      ...requestOfTurn(core, sessionId, turnId)?.options,
      engineText: REQUEST[language],
      // These are no words of the user's, and repeat none.
      recordUser: false,
      repeatedTurnId: null,
      sourceTaskCore: null,
      requiredSuccessfulTools: [],
      expectedArtifactPaths: [],
      queueVisibility: "background",
      recovery: { kind: CLOSES_FILES, guidance: "" },
    });
    // A refused send comes back as a result, so it is thrown here to reach the same warning.
    if (!result.ok) throw new Error(result.error);
  } catch (error) {
    getLogger("turn-recovery").warn("files stay open that nobody is to see: %s", errorMessage(error));
  }
}
