import {
  type BrowserWindow,
  type ContextMenuParams,
  Menu,
  type MenuItemConstructorOptions,
} from "electron";

type ClickedSpot = Pick<ContextMenuParams, "isEditable" | "selectionText" | "editFlags">;

function buildEditMenuTemplate({
  isEditable,
  selectionText,
  editFlags,
}: ClickedSpot): MenuItemConstructorOptions[] {
  if (isEditable) {
    return [
      { role: "undo", enabled: editFlags.canUndo },
      { role: "redo", enabled: editFlags.canRedo },
      { type: "separator" },
      { role: "cut", enabled: editFlags.canCut },
      { role: "copy", enabled: editFlags.canCopy },
      { role: "paste", enabled: editFlags.canPaste },
      { role: "selectAll", enabled: editFlags.canSelectAll !== false },
    ];
  }
  return editFlags.canCopy || selectionText ? [{ role: "copy", enabled: true }] : [];
}

export function attachEditableContextMenu(window: BrowserWindow): void {
  window.webContents.on("context-menu", (_event, params) => {
    const template = buildEditMenuTemplate(params);
    if (template.length > 0) Menu.buildFromTemplate(template).popup({ window });
  });
}
