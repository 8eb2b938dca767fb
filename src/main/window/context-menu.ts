/*
 * Builds the right-click menu as plain data from what the platform reports about the clicked spot.
 * Spelling, link and edit items are made as separate groups in that order, and a group that does
 * not apply is empty. The spelling and link groups end in a separator, so the joined list needs
 * its tail trimmed.
 */
import type { ContextMenuParams, MenuItem } from '../../platform/contract.ts';
import { isExternalAddress } from '../../policy/origins.ts';

const MAX_SUGGESTIONS = 5;
/**
 * One shared object, because the trimming below recognizes separators by identity; a fresh copy
 * would stay at the end.
 */
const SEPARATOR: MenuItem = { type: 'separator' };

export interface ContextMenuActions {
  replaceMisspelling(word: string): void;
  addToDictionary(word: string): void;
  copyText(text: string): void;
}

/** The menu for the spot that was right-clicked; empty when there is nothing to offer. */
export function contextMenuTemplate(params: ContextMenuParams, actions: ContextMenuActions): MenuItem[] {
  const items = [...spellingItems(params, actions), ...linkItems(params, actions), ...editItems(params)];
  // A link without selected text gives the copy item and a separator; the separator goes, and one
  // item remains.
  while (items.at(-1) === SEPARATOR) items.pop();
  return items;
}

function spellingItems(
  { editable, misspelledWord, suggestions }: ContextMenuParams,
  actions: ContextMenuActions,
): MenuItem[] {
  if (!editable || misspelledWord === '') return [];
  const replacements = suggestions
    .slice(0, MAX_SUGGESTIONS)
    .map(word => ({ label: word, click: () => actions.replaceMisspelling(word) }));
  return [
    ...(replacements.length > 0 ? replacements : [{ label: 'No suggestions', enabled: false }]),
    { label: 'Add to dictionary', click: () => actions.addToDictionary(misspelledWord) },
    SEPARATOR,
  ];
}

function linkItems({ linkUrl }: ContextMenuParams, actions: ContextMenuActions): MenuItem[] {
  if (!isExternalAddress(linkUrl)) return [];
  return [{ label: 'Copy link address', click: () => actions.copyText(linkUrl) }, SEPARATOR];
}

function editItems(params: ContextMenuParams): MenuItem[] {
  const copy: MenuItem = { role: 'copy', enabled: params.canCopy };
  // Outside a text field only copying makes sense, and a selection of mere spaces offers nothing.
  if (!params.editable) return params.selectionText.trim() === '' ? [] : [copy];
  return [
    { role: 'cut', enabled: params.canCut },
    copy,
    { role: 'paste', enabled: params.canPaste },
    SEPARATOR,
    { role: 'selectAll', enabled: params.canSelectAll },
  ];
}
