#!/usr/bin/env node
/** Runs one turn without a window; `--help` says how. The SDK starts it for its child runs. */
import "../dist/sdk/headless.js";
