// What the kite of an empty chat costs in sight, under the settings and in a hidden window, beside a
// still page.
// Run: npm run bench -- pictures [seconds]
import { StandInVendor } from "#test/stand-in-vendor";
import { TestProgram } from "#test/start";
import { countFrames, setHidden } from "./helpers/frame-count.ts";

const [seconds = "10"] = process.argv.slice(2);
const vendor = await StandInVendor.start();
const program = new TestProgram(vendor);
const page = await program.start();
const measure = await countFrames(page, Number(seconds));

await page.evaluate(`location.hash = "#/workspace?activity=true"`);
await measure("a still page");
await page.evaluate(`location.hash = "#/workspace?agent=new"`);
await page.locator("[data-part=kite]").waitFor();
await page.evaluate("document.activeElement.blur()"); // A caret blinks.
await measure("in sight");
await setHidden(page, true);
await measure("hidden");
await setHidden(page, false);
await page.getByRole("button", { name: "Settings" }).click();
await measure("under the settings");

await program.remove();
await vendor.close();
