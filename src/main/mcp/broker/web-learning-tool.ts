/*
 * Offers the model a tool that fetches the guide for learning a web system. The handler passes the
 * session id to the given provider, and learningGuideFrom makes one that asks over the bridge
 * found in the environment. Bridge failures come back as records with ok false, so the model gets
 * an answer to read.
 */
import { bridgeRequestOf, LEARNING_GUIDE_ROUTE } from "../../../shared/connector-bridge/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { errorMessage } from "../../base/index.ts";
import { brokerTool } from "./definition.ts";

/** Answers a record with `guide`, the path of the guide, or one with `ok` false. */
export type ProvideLearningGuide = (sessionId: string) => Promise<object>;

/** From the main process, which installs the guide at the first wish. */
export const learningGuideFrom =
  (env: Readonly<Record<string, string | undefined>>): ProvideLearningGuide =>
  async (sessionId) => {
    // Worked out at each call, not when the provider is made.
    const requestTo = bridgeRequestOf(env);
    if (!requestTo) return { ok: false, error: "BRIDGE_UNAVAILABLE" };
    try {
      // The HTTP status is not looked at: an error reply with a JSON body is passed on like any
      // other, while a body that is no JSON lands in the catch.
      return fieldsOf(await (await fetch(...requestTo(LEARNING_GUIDE_ROUTE, { sessionId }))).json());
    } catch (error) {
      return { ok: false, error: "BRIDGE_REQUEST_FAILED", message: errorMessage(error) };
    }
  };

export const webLearningTool = (provideGuide: ProvideLearningGuide) =>
  brokerTool({
    name: "tovix_learn_web_system",
    group: "web-systems",
    description:
      "Get the guide for learning a web system that the user works with, such as an order system, a CRM, an admin site or a portal behind a login, so that you can look things up and do things there from then on. Call it when the user wants that, in whatever words, and follow the guide. Reading, comparing or summarising a site needs none of this.",
    inputSchema: {},
    handler: async (_args, { sessionId = "" }) => {
      const answer = await provideGuide(sessionId);
      return "guide" in answer
        ? { ...answer, next: "Read the guide now, and follow it in this turn." }
        : answer;
    },
  });
