/*
 * Starts the application and prints the page's console messages while markup with an `onerror`
 * handler is parsed in two ways, with `---` printed between the two.
 */
import { startApplication, removeFolders, makeFolders } from "./bench/application.ts";
const folders = makeFolders();
let app = await startApplication({ folders });
app.page.on("console", (m) => console.log("CONSOLE", m.text().slice(0, 100), m.location()));
await app.page.evaluate(() => { new DOMParser().parseFromString('<img src="zz" onerror="x()">', "text/html"); });
console.log("---");
await app.page.evaluate(() => { document.implementation.createHTMLDocument("").body.innerHTML = '<img src="zz2" onerror="x()">'; });
await app.stop(); removeFolders(folders);
process.exit(0);
