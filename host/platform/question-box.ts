import { IN_FRONT, powerShell, runFirst } from "./system-command.ts";

export interface Question {
  title: string;
  text: string;
  /** The first is the default. */
  buttons: string[];
  checkbox: string;
}

const SCRIPT = [
  "[Windows.Forms.Application]::EnableVisualStyles()",
  "$form = New-Object Windows.Forms.Form -Property @{ Text = $env:DIALOG_TITLE; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; FormBorderStyle = 'FixedDialog'; MaximizeBox = $false; MinimizeBox = $false; StartPosition = 'CenterScreen'; TopMost = $true; KeyPreview = $true; Tag = -1 }",
  "$form.add_KeyDown({ if ($_.KeyCode -eq 'Escape') { $form.Close() } })",
  "$column = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; WrapContents = $false; AutoSize = $true; Padding = (New-Object Windows.Forms.Padding 16) }",
  "$label = New-Object Windows.Forms.Label -Property @{ Text = $env:DIALOG_TEXT; AutoSize = $true; MaximumSize = (New-Object Drawing.Size 440, 0) }",
  "$box = New-Object Windows.Forms.CheckBox -Property @{ Text = $env:DIALOG_CHECKBOX; AutoSize = $true; Margin = (New-Object Windows.Forms.Padding 3, 14, 3, 14) }",
  "$row = New-Object Windows.Forms.FlowLayoutPanel -Property @{ WrapContents = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink' }",
  "foreach ($name in $env:DIALOG_BUTTONS.Split([char]10)) { $button = New-Object Windows.Forms.Button -Property @{ Text = $name; AutoSize = $true; Tag = $row.Controls.Count }; $button.add_Click({ $form.Tag = $this.Tag; $form.Close() }); $row.Controls.Add($button) }",
  "$column.Controls.AddRange(@($label, $box, $row)); $form.Controls.Add($column); $form.AcceptButton = $row.Controls[0]",
  `[void]$form.ShowDialog(${IN_FRONT})`,
  "'{0} {1}' -f $form.Tag, $box.Checked",
].join("; ");

/** Asks a question on Windows. The button is -1 when the box was dismissed. */
export async function askQuestion(
  question: Question,
): Promise<{ button: number; checked: boolean }> {
  const outcome = await runFirst([
    powerShell(SCRIPT, {
      DIALOG_TITLE: question.title,
      DIALOG_TEXT: question.text,
      DIALOG_BUTTONS: question.buttons.join("\n"),
      DIALOG_CHECKBOX: question.checkbox,
    }),
  ]);
  const [, button, checked] = /^(-?\d+) (True|False)$/.exec(outcome?.output ?? "") ?? [];
  if (button === undefined) throw new Error("The question box could not be shown");
  return { button: Number(button), checked: checked === "True" };
}
