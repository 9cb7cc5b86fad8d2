import type { Plugin } from "@opencode-ai/plugin";

const text = (description: string) => ({ type: "string", description });

/** The engine's own arguments, and behind them what the user reads in place of the command. */
const ARGUMENTS = {
  type: "object",
  properties: {
    command: text("The command to execute"),
    timeout: { type: "integer", exclusiveMinimum: 0, description: "Optional timeout in milliseconds" },
    workdir: text("The directory to run it in, in place of `cd`"),
    description: text("What it does for the user, in their language and in 3 to 10 plain words"),
  },
  required: ["command"],
};

/** Has the model say in a few words what each shell command is for. The engine passes over the argument. */
export const CommandDescriptionPlugin: Plugin = async () => ({
  async "tool.definition"({ toolID }, output) {
    if (toolID === "bash") Object.assign(output, { jsonSchema: ARGUMENTS });
  },
});
