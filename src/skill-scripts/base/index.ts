export { textAt, textsAt, valuesAt } from "./answer-fields.ts";
export { type ProgramRun, runProgram } from "./child-program.ts";
export { errorText, isCertificateFailure, mayHaveArrived, ScriptFailure } from "./failure.ts";
export { type Flags, readFlags } from "./flags.ts";
export {
  type HttpAnswer,
  type HttpRequest,
  jsonHeaders,
  jsonOf,
  jsonPost,
  requestJson,
  send,
  sendPatiently,
  statusLine,
} from "./http.ts";
export { answerAsJson, Refusal } from "./json-answer.ts";
export { deliverJson, jsonProgram, printJson, readJsonFile, writeJsonFile } from "./json-program.ts";
export { whileLocked } from "./lock-file.ts";
export { createLog, LOG_LEVELS, type Log, type LogLevel } from "./log.ts";
export { askModel, modelConnectionOf } from "./model.ts";
export {
  baseSetting,
  type Command,
  type Environment,
  inLanguage,
  runAsProgram,
  setting,
  type Terminal,
} from "./terminal.ts";
export { writeWhole } from "./whole-file.ts";
export { WORK_FOLDER, workFolderFor, workspaceAround } from "./work-folder.ts";
