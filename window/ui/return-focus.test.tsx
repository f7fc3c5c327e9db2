import { fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import { confirm, ConfirmHost, returnLostFocus } from "#window/ui";

function Page() {
  const [rows, setRows] = useState(["one", "two", "three"]);
  const [isOpen, setIsOpen] = useState(false);
  const remove = async (row: string) =>
    (await confirm({ title: row })) && setRows((all) => all.filter((other) => other !== row));
  return (
    <>
      <button onClick={() => setIsOpen(true)}>Open</button>
      <ul>
        {rows.map((row) => (
          <li key={row}>
            <button>{row}</button>
            <button onClick={() => void remove(row)}>Delete {row}</button>
          </li>
        ))}
      </ul>
      {isOpen && (
        <section>
          <button onClick={() => setIsOpen(false)}>Close</button>
        </section>
      )}
      <ConfirmHost />
    </>
  );
}

async function press(name: string): Promise<void> {
  const button = await screen.findByRole("button", { name });
  button.focus();
  fireEvent.keyDown(button, { key: "Enter" });
  fireEvent.click(button);
}

const focused = () => document.activeElement?.textContent;

test("the keyboard goes on beside a deleted row, and where a closed panel was opened", async () => {
  returnLostFocus();
  render(<Page />);
  await press("Delete two");
  await press("删除");
  await expect.poll(focused).toBe("three");
  await press("Delete three");
  await press("删除");
  await expect.poll(focused).toBe("one");
  await press("Delete one");
  await press("删除");
  await expect.poll(focused).toBe("Open");

  await press("Open");
  await press("Close");
  await expect.poll(focused).toBe("Open");
});
