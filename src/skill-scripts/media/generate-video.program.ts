/*
 * Runs video generation as a program of its own, handing the command to outliveCaller.
 */
import { outliveCaller } from "./outlive-caller.ts";
import { generateVideo } from "./video/index.ts";

outliveCaller(generateVideo);
