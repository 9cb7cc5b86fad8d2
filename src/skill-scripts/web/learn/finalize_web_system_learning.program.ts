import { runAsProgram } from "../../base/index.ts";
import { finalizeLearning } from "./finalize/finalize-learning.ts";

runAsProgram(finalizeLearning);
