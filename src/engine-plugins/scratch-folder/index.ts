import type { Plugin } from "@opencode-ai/plugin";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { changeText } from "../tool-result.ts";
import { makeWorkFolder, scratchFolderOf, WORK_FOLDER } from "../work-folder.ts";

/** A file that a guide lets the model put into the work folder. The folders that it names there are those of our programs. */
const FILE_PLACE = /\.tovix-work\/(?![\w-]+\/)/g;

/** Names each conversation's own scratch folder in the guides that it reads, and makes it. */
export const ScratchFolderPlugin: Plugin = async ({ directory }) => ({
  // A command that writes there makes no folder first.
  "tool.execute.before": failOpen(async ({ sessionID }, { args }) => {
    const name = scratchFolderOf(sessionID);
    if (JSON.stringify(args).includes(`${WORK_FOLDER}/${name}`)) await makeWorkFolder(directory, name);
  }),

  "tool.execute.after": failOpen(({ sessionID, args }, result) => {
    const { filePath, command } = fieldsOf(args);
    const read = textOf(filePath) || textOf(command);
    // What the user has written in a guide of their own stays as it is.
    const { TOVIX_USER_DATA_DIR: userData } = process.env;
    if (!userData || !read.includes(userData) || !read.includes("SKILL.md")) return;
    changeText(result, (text) => text.replace(FILE_PLACE, `${WORK_FOLDER}/${scratchFolderOf(sessionID)}/`));
  }),
});
