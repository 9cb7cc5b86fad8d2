/*
 * Parses the engine's configuration text and boils it down either to two short hashes, one over
 * its model sections and one over its tool sections, or to a few names for the log. Both entry
 * points parse the text anew and share no state. A change outside the picked sections leaves both
 * hashes as they were, so whoever compares them sees no difference.
 */
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { sha256Hex } from "../../base/index.ts";
import type { ConfigFingerprints, ModelConfigAudit } from "./types.ts";

type Section = Record<string, unknown>;

/**
 * It matches anywhere in a name and in either case, so "apiKey" stays out of the log, and
 * "maxTokens" does too.
 */
const CREDENTIAL_NAME = /key|token|authorization/i;

/** What of the engine's configuration, when changed, needs another engine session or another view of it. */
export function configFingerprints(configContent: string): ConfigFingerprints {
  const document = parseDocument(configContent);
  // Text that is not JSON gives empty hashes, while empty text counts as "{}" and gets real ones.
  if (!document) return { modelConfigFingerprint: "", toolConfigFingerprint: "" };
  return {
    modelConfigFingerprint: shortHash(modelSections(document)),
    toolConfigFingerprint: shortHash(toolSections(document)),
  };
}

/** For the log: what is configured, never with which value. */
export function modelConfigDiagnostics(configContent: string): ModelConfigAudit | null {
  const document = parseDocument(configContent);
  if (!document) return null;
  const model = textOf(document.model);
  // Only the first slash divides: "a/b/c" is model "b/c" of provider "a". Without a slash the
  // provider is empty and both option lists end as "-".
  const slash = model.indexOf("/");
  const provider = slash < 0 ? "" : model.slice(0, slash);
  const settings = provider ? fieldsOf(fieldsOf(document.provider)[provider]) : {};
  const modelSettings = fieldsOf(fieldsOf(settings.models)[model.slice(slash + 1)]);
  const names = (options: unknown) => Object.keys(fieldsOf(options)).sort();
  return {
    model,
    provider,
    providerOptions:
      names(settings.options)
        .filter((name) => !CREDENTIAL_NAME.test(name))
        .join(",") || "-",
    modelOptions: names(modelSettings.options).join(",") || "-",
  };
}

/** The limits of one turn are among them: they must hold for that turn, and for no later one. */
function toolSections(document: Section): Section {
  // An agent without a limit still adds null, so one more agent changes the hash, but another name
  // for it does not.
  const steps = Object.values(fieldsOf(document.agent)).map((agent) => fieldsOf(agent).steps ?? null);
  return { mcp: document.mcp || {}, permission: document.permission || {}, steps };
}

function modelSections(document: Section): Section {
  const agents = Object.entries(fieldsOf(document.agent)).flatMap(([name, agent]) => {
    const { model } = fieldsOf(agent);
    return model ? [[name, model]] : [];
  });
  return {
    model: document.model || "",
    small_model: document.small_model || "",
    provider: document.provider || {},
    agentModels: Object.fromEntries(agents),
  };
}

function parseDocument(configContent: string): Section | undefined {
  try {
    return fieldsOf(JSON.parse(configContent || "{}"));
  } catch {
    return undefined;
  }
}

/**
 * The hash follows the order of the keys: the same settings written in another order give another
 * one.
 */
const shortHash = (value: unknown) => sha256Hex(JSON.stringify(value)).slice(0, 16);
