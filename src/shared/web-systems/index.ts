/* The rules that the programs for learned web systems, their tool server and the main process have in common. */

export { isHostAllowed, isUrlAllowed, joinUrl, normalizeAllowList, normalizeDomain } from "./allow-list.ts";
export { tellsOfFailure, wrappedStatusOf } from "./answers.ts";
export { bindArguments, buildApiPlan, pathParametersOf } from "./api-plan.ts";
export { basicCredentialOf } from "./basic-credential.ts";
export { bodyCallsOf } from "./body-calls.ts";
export * from "./capability.ts";
export type * from "./contract.ts";
export { LINE_BOXES, LINES, PRESSED_BUTTON, RECORD_NAME } from "./contract.ts";
export { bareDomain, cookieHeaderFor, cookiesFor, mergeCookiesIntoStorageState } from "./cookies.ts";
export { formsIn, tagsIn, withoutEntities } from "./html-tags.ts";
export {
  type ActionPlan,
  type AuthRecipe,
  type Confirmation,
  type HeaderRule,
  type ParameterRule,
  type PlaybookContract,
  type RefreshCandidate,
  RISK_ORDER,
  type Risk,
  type SeenReads,
  type ShownCall,
  type WebSystemPlaybook,
} from "./playbook.ts";
export {
  isDisguisedWrite,
  type JudgedRequest,
  onlyReads,
  pageOnlyReads,
  parametersOf,
  type ReadJudge,
  readJudge,
  seenReadsOf,
  shownCallOf,
} from "./reads.ts";
export { followRedirects, type WebRequest } from "./redirects.ts";
export { isRecordNumber, routeOf } from "./routes.ts";
export { looksLikeLoginPage, looksLikeLoginUrl, SIGN_IN_PATH } from "./sign-in.ts";
export {
  authRecipePathOf,
  SESSIONS_FOLDER,
  type StorageItem,
  type StorageState,
  type StoredCookie,
  slugifySystem,
  storageStateOf,
} from "./storage-state.ts";
export {
  actsOnRecord,
  choosesAction,
  choosesUnknownAction,
  holdsDestructiveWord,
  holdsMutatingWord,
  isReadMethod,
  isSignOutUrl,
  labelSaysItReads,
  mayOpenWhileLearning,
  namesId,
  queryPairsOf,
  saysItReads,
  showsRecord,
} from "./words.ts";
