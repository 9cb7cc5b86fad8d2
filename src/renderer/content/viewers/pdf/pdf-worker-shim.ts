// The worker has a global scope of its own, so what the library lacks there is added before it starts.
import "./exact-sum.ts";
import "pdfjs-dist/legacy/build/pdf.worker.mjs";
