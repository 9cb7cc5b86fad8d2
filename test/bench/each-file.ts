/*
 * Has `endApplications` run once the surrounding tests are over.
 */
import { afterAll } from "vitest";
import { endApplications } from "./application.ts";

afterAll(endApplications);
