import { runAsProgram } from "../../base/index.ts";
import { convertRecording } from "./traffic/har-to-contracts.ts";

runAsProgram(convertRecording);
