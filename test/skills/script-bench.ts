import { readFileSync } from "node:fs";
import path from "node:path";
import { expect, onTestFailed, onTestFinished } from "vitest";
import { endRun, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";
import { untilQuiet } from "../bench/story.ts";

/** The application with a model that does nothing but run the commands that a test gives it. */
export async function startScriptBench(env: Record<string, string> = {}) {
  const gateway = await startGateway();
  const app = await startApplication({ gatewayUrl: gateway.url, env });
  onTestFailed(() => console.error(app.output().slice(-3000)));
  onTestFinished(() => endRun(app, gateway));
  const state = await app.client("getFullState");
  const sessionId = state.activeSessionId ?? "";
  await app.client("setSessionPermission", sessionId, "full");
  const skillFile = (id: string, ...names: string[]) =>
    path.join(app.folders.userData, "tovix-config", "skills", id, ...names);
  return {
    app,
    gateway,
    sessionId,
    workspace: state.projects.find(({ id }) => id === state.activeProjectId)?.path ?? "",
    skillFile,
    /** As it is installed, with the paths filled in. */
    guideOf: (id: string) => readFileSync(skillFile(id, "SKILL.md"), "utf8"),

    /** One turn in which the steps run one after the other, and the commands of a list at once. Answers what the model got from each. */
    async runInTurn(
      steps: readonly (string | string[])[],
      answerTo = (_results: string[]) => "That is all.",
    ): Promise<string[]> {
      let results: string[] | undefined;
      gateway.reply(
        ...steps.map((step) =>
          [step].flat().map((command) => ({
            tool: "bash",
            input: { command, description: "Runs it", timeout: 240_000 },
          })),
        ),
        ({ body }) => {
          const all = body.messages.filter(({ role }) => role === "tool");
          results = all.slice(-steps.flat().length).map(({ content }) => String(content));
          return answerTo(results);
        },
      );
      const asked = gateway.turns().length;
      await app.say("Go on.");
      await expect.poll(() => gateway.turns().length, { timeout: 90_000 }).toBeGreaterThan(asked);
      await expect.poll(() => results, { timeout: 280_000 }).toBeDefined();
      await untilQuiet(app, await app.activeSessionId());
      return results ?? [];
    },
  };
}

/** The fenced blocks of a guide: commands, and the files that they read, whose names follow the language. */
export const examplesOf = (guide: string) =>
  [...guide.matchAll(/^```\w+ ?(\S*)\n(.*?)^```/gms)].map(([, file = "", text = ""]) => ({
    file,
    text: text.trim(),
  }));
