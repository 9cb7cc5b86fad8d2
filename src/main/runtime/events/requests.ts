/*
 * Translates the properties of question and permission events into host effects, and reads the id
 * by which a later reply names its request. Nothing is stored here: that id alone links request
 * and reply, while `callId` links a request to its tool call.
 */
import { fieldsOf, firstText, listOf } from "../../../shared/values/index.ts";
import type { HostEffectOf } from "./types.ts";

type Properties = Readonly<Record<string, unknown>>;

export function questionEffect(properties: Properties): HostEffectOf<"question"> {
  return {
    kind: "question",
    requestId: firstText(properties.id),
    questions: listOf(properties.questions).map((entry) => {
      const { question, header, options, multiple, custom } = fieldsOf(entry);
      return {
        question: firstText(question),
        header: firstText(header),
        options: [...listOf(options)],
        multiSelect: Boolean(multiple),
        // The engine names `custom` only to forbid an answer in the user's own words.
        allowCustom: custom !== false,
      };
    }),
    callId: firstText(fieldsOf(properties.tool).callID),
  };
}

export function permissionEffect(properties: Properties): HostEffectOf<"permission"> {
  // The metadata doubles as the input of the call, which is what `announceWriting` later receives;
  // without metadata it is empty.
  const metadata = fieldsOf(properties.metadata);
  const tool = fieldsOf(properties.tool);
  return {
    kind: "permission",
    requestId: firstText(properties.id, properties.permissionID),
    toolName: firstText(properties.permission, tool.name, properties.type) || "unknown",
    input: metadata,
    title: firstText(properties.title),
    description: firstText(metadata.description, properties.description),
    decisionReason: "",
    suggestions: [],
    patterns: listOf(properties.patterns).filter((pattern) => typeof pattern === "string"),
    callId: firstText(tool.callID, properties.callID),
  };
}

/**
 * Replies name their request under different keys. The order decides when several are present:
 * `id` wins.
 */
export function resolvedRequest({ id, requestID, permissionID, questionID }: Properties): string {
  return firstText(id, requestID, permissionID, questionID);
}
