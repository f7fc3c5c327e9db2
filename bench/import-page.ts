// What the page for importing sessions costs when a user has many of them.
// Run: npm run bench -- import-page
import { claudeLine, stamp, writeLines } from "#test/samples/cli-sessions";
import { StandInVendor } from "#test/stand-in-vendor";
import { TestProgram } from "#test/start";
import { watchPage } from "./helpers/page-work.ts";

const SESSIONS = 2000;
const PROJECTS = 40;

const vendor = await StandInVendor.start();
const program = new TestProgram(vendor);
try {
  for (let n = 0; n < SESSIONS; n++) {
    const project = `project${n % PROJECTS}`;
    const place = { timestamp: stamp(-n, Date.now() - 60_000), cwd: `/code/${project}` };
    writeLines(program.home, `.claude/projects/${project}/${n}.jsonl`, [
      claudeLine(0, "user", `Question ${n}.`, place),
    ]);
  }
  const page = await program.start();
  const press = (name: string) => page.getByRole("button", { name }).first().click();
  for (const name of ["Settings", "Import sessions", "Allow reading"]) await press(name);
  await page.getByText("Select all new").waitFor();
  const watch = await watchPage(page);
  // Found beforehand: looking for a button is work of the page's thread too.
  const steps = {
    "tick one": await page.getByRole("checkbox", { name: /^Question 0/ }).elementHandle(),
    "tick all": await page.getByText("Select all new").elementHandle(),
    "untick one": await page.getByRole("checkbox", { name: /^Question 0/ }).elementHandle(),
  };
  for (const [what, target] of Object.entries(steps)) {
    await watch(what, async () => {
      await target.click();
      await page.waitForTimeout(300);
    });
  }
} finally {
  await program.remove();
  await vendor.close();
}
