/*
 * Runs speech generation as a program of its own, handing the command to outliveCaller.
 */
import { outliveCaller } from "./outlive-caller.ts";
import { generateSpeech } from "./speech/index.ts";

outliveCaller(generateSpeech);
