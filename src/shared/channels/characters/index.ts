import { characterAuthoringMembers } from "./authoring.ts";
import { characterConversationMembers } from "./conversation.ts";
import { characterLibraryMembers } from "./library.ts";

export type * from "./authoring.ts";
export type * from "./conversation.ts";
export { REPLY_STRATEGIES } from "./conversation.ts";
export type * from "./library.ts";
export type * from "./pack.ts";

export const characterWorldsMembers = {
  ...characterConversationMembers,
  ...characterLibraryMembers,
  ...characterAuthoringMembers,
};
