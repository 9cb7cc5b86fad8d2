/** The tool that saves a character to the library, and the only one whose success a turn can require. */
export const CHARACTER_DRAFT_TOOL = "tovix_character_draft";
export const CHARACTER_READ_TOOL = "tovix_character_read";

/** The engine puts the tool server's key, long or short, before the name. */
const SERVER_PREFIX = /^(?:tovix_tb|tovix_tool_broker)[_.]/;

export const isCharacterDraftTool = (name: string): boolean =>
  name.trim().replace(SERVER_PREFIX, "") === CHARACTER_DRAFT_TOOL;
