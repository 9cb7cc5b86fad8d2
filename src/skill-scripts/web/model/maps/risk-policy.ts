/*
 * Derives the risk policy from the spec's actions and, when there is one, from the forms that a
 * scan found. One flag, `isTestLab`, sets the default mode, the list of forbidden operations and
 * whether forms may be submitted during learning.
 */
import { actionName } from "./action-texts.ts";
import type { Evidence } from "./evidence.ts";
import { formFacts } from "./page-map.ts";

const FORBIDDEN_IN_TEST_LAB = ["permission-change", "credential-export", "outside-domain"];
const FORBIDDEN = ["submit", "approve", "reject", "delete", "pay", "upload", "notify", "permission-change"];

/** `risk-policy.json`. */
export function buildRiskPolicy({ spec, scan }: Evidence) {
  // Without a scan the policy falls back to read-only and has no learned form policies.
  const { learningMode = "read-only", testEnvironment = "", pages = [] } = scan ?? {};
  // Both conditions are needed: a scan in "test-lab" mode without the explicit `true` still gets
  // "read-only-learning" and the longer forbidden list, though `learningMode` goes on saying
  // "test-lab".
  const isTestLab = learningMode === "test-lab" && scan?.allowMutatingLearning === true;
  // For actions, `canRunDuringLearning` depends on the risk "read" alone, so the test lab does not
  // widen it.
  return {
    schemaVersion: 1,
    systemId: spec.id,
    defaultMode: isTestLab ? "test-lab-learning" : "read-only-learning",
    learningMode,
    testEnvironment,
    allowMutatingLearning: isTestLab,
    allowedDomains: spec.allowedDomains,
    forbiddenDuringLearning: isTestLab ? FORBIDDEN_IN_TEST_LAB : FORBIDDEN,
    credentialRules: [
      "Never request passwords, cookies, tokens, OAuth codes, or one-time codes in chat.",
      "Never write credentials or login state to generated workspace files.",
      "If login is required, ask the user to complete it in an interactive browser.",
    ],
    actionPolicies: spec.actions.map((action) => ({
      action: actionName(action),
      risk: action.risk,
      confirmation: action.confirmation,
      canRunDuringLearning: action.risk === "read",
      requiresUserReview: action.confirmation !== "none",
    })),
    learnedFormPolicies: pages.flatMap(({ url = "", title = "", formContracts = [] }) =>
      formContracts.map((form) => ({
        pageUrl: url,
        pageTitle: title,
        formId: form.id ?? "",
        formLabel: form.label || "form",
        ...formFacts(form),
        apiContract: form.apiContract ?? null,
        learningPolicy: {
          canInspectFields: true,
          canFillDraft: true,
          canSubmitDuringLearning: Boolean(form.executionPolicy?.canSubmitDuringLearning) || isTestLab,
          submitRequiresConfirmation: true,
          mode: learningMode,
          testEnvironment,
        },
      })),
    ),
  };
}
