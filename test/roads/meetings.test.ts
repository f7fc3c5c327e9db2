import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { decodeQR } from "qr/decode.js";
import { afterAll, beforeAll, expect, test } from "vitest";
import { readingModel } from "../reading-model.ts";
import { meeting, type Meeting } from "../samples/meetings.ts";
import { StandInPlovik } from "../stand-in-plovik.ts";
import { StandInVendor } from "../stand-in-vendor.ts";
import { TestProgram } from "../start.ts";

let vendor: StandInVendor;
let service: StandInPlovik;
let program: TestProgram;
let page: Page;

beforeAll(async () => {
  vendor = await StandInVendor.start();
  vendor.otherwise = readingModel;
  service = await StandInPlovik.start();
  program = new TestProgram(vendor, { env: { KESTRILON_PLOVIK_ENDPOINT: service.endpoint } });
  page = await program.start();
});
afterAll(async () => {
  await program.remove();
  await Promise.all([vendor.close(), service.close()]);
});

const PATIENT = { timeout: 60_000 };
const press = (name: string | RegExp) =>
  page.getByRole("button", { name, exact: true }).last().click();
const says = (text: string | RegExp) => page.getByRole("main").getByText(text).first().waitFor();
const agree = (name: string) =>
  page.locator("[role$=dialog]").getByRole("button", { name, exact: true }).click();

async function open(): Promise<void> {
  await page.reload();
  await press("Settings");
  await press("Plovik connection");
}

async function arrives(delivered: Meeting): Promise<void> {
  service.deliver(delivered);
  await expect.poll(() => service.deliveries.size, PATIENT).toBe(0);
}

/** The code on the screen, as a camera would read it. */
async function readCode(): Promise<string> {
  const picture = await page.getByRole("img", { name: "Plovik pairing QR code" }).screenshot();
  const { width, height, data } = await page.evaluate<{
    width: number;
    height: number;
    data: number[];
  }>(`(async () => {
    const bytes = Uint8Array.from(atob("${picture.toString("base64")}"), (c) => c.charCodeAt(0));
    const image = await createImageBitmap(new Blob([bytes]));
    const { width, height } = image;
    const context = new OffscreenCanvas(width, height).getContext("2d");
    context.drawImage(image, 0, 0);
    return { width, height, data: [...context.getImageData(0, 0, width, height).data] };
  })()`);
  return decodeQR({ width, height, data: Uint8Array.from(data) });
}

test("the code on the page pairs; killed before its acknowledgement, a meeting is there once", async () => {
  await open();
  await says("Not connected");
  expect(service.requests).toEqual([]);
  await press("Generate pairing code");
  expect(await readCode()).toBe("plovik://pair?code=K7Q2-M9XD");
  expect(service.device).toMatchObject({ deviceName: "Kestrilon", profileId: "default" });
  const failure = page.getByRole("main").getByRole("alert");
  await press("Generate a new code"); // Refused, since the first one still holds.
  await failure.waitFor();
  service.scan();
  await says("+86 138****0042");
  await failure.waitFor({ state: "detached" });

  service.fault = (step) => (step === "ack" ? 503 : undefined);
  service.deliver(meeting());
  await says("1 saved item awaiting receipt confirmation");
  await program.stop("SIGKILL");
  service.fault = () => undefined;
  page = await program.start();
  await expect.poll(() => service.deliveries.size, PATIENT).toBe(0);
  await open();
  await says(/^Connected$/);
  await says("Planning the spring harvest");
  expect(await page.getByRole("list", { name: "Received meetings" }).locator("li").count()).toBe(1);

  const withToken = readdirSync(program.userData, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.parentPath.includes("browser"))
    .filter(({ parentPath, name }) =>
      readFileSync(join(parentPath, name)).includes(service.token!),
    );
  expect(withToken).toEqual([]);
});

test("a newer version is ignored or merged, but never one that the user has not seen", async () => {
  await arrives(meeting({ guest: "Ravi M." }));
  await open();
  await press(/^Planning the spring harvest/);
  await says("Speaker B: Ravi → Ravi M.");
  await press("Complete transcript and speakers");
  await press("Ignore");
  await says("Ignored this new version.");
  await says(/^0:45 · Ravi$/);

  await arrives(meeting({ guest: "R. Menon" }));
  await press("Merge");
  await arrives(meeting({ guest: "Ravi Menon" }));
  await agree("Merge");
  await says("The new version just changed again.");
  await says("Speaker B: Ravi → Ravi Menon");
  await press("Merge");
  await agree("Merge");
  await says("Merged. Organizing the new version now");
  await says("0:45 · Ravi Menon");
  await expect
    .poll(() => vendor.requests.some(({ text }) => text.includes("Ravi Menon: I will")), PATIENT)
    .toBe(true);
  await press("View record");
  await page.getByRole("article").getByText("Planning the spring harvest").first().waitFor();
});

test("a connection that the service has revoked can be let go, and a new code expires", async () => {
  service.token = null;
  service.announce();
  await open();
  await says("Not connected");
  await press("Disconnect");
  await agree("Disconnect");
  await page.getByRole("main").getByRole("alert").waitFor({ state: "detached" });
  service.codeLifeMs = 1000;
  await press("Generate pairing code");
  await says("This code has expired.");
  expect(await page.getByRole("img", { name: "Plovik pairing QR code" }).count()).toBe(0);
});
