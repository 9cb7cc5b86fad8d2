/*
 * Runs image generation through outliveCaller.
 */
import { generateImage } from "./image/index.ts";
import { outliveCaller } from "./outlive-caller.ts";

outliveCaller(generateImage);
