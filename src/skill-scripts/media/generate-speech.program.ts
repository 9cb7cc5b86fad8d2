import { runAsProgram } from "../base/index.ts";
import { generateSpeech } from "./speech/index.ts";

runAsProgram(generateSpeech);
