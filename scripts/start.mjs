/*
 * Runs the built main module inside this process, after setup and any needed build.
 */
import path from "node:path";
import { pathToFileURL } from "node:url";
import { buildIfStale } from "./build.mjs";
import { ROOT, setUp } from "./setup.mjs";

await setUp();
await buildIfStale();
await import(pathToFileURL(path.join(ROOT, "dist", "main", "main.js")).href);
