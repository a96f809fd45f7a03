import { useState } from 'react';
import { useActiveSession, useProviders } from '../../app/replica/use-workspace.js';
import { type FooterSelection, footerSelection, modelOptions } from '../composer-footer/footer-selection.js';

/** One at a time. */
type PanelMenu = 'sessions' | 'mode' | 'model';

export type FooterChoices = ReturnType<typeof useFooterChoices>;

/** The model, and the menus of the footer, begin anew whenever the conversation or what it can use is another. */
export function useFooterChoices(drafting: boolean) {
  const providers = useProviders();
  const session = useActiveSession(({ id, modelId, thinkingLevel }) => ({ id, modelId, thinkingLevel }));
  // The newest run stands first.
  const runStatus = useActiveSession(({ runs }) => runs[0]?.status);
  const models = modelOptions(providers).map((option) => [option.id, option.thinking]);
  const given = [drafting, session, models, providers.tovin.model];
  /** Changes with everything that may change what the conversation can use. */
  const key = JSON.stringify([...given, runStatus]);
  // What the shown conversation is at says nothing about the new one.
  const choiceKey = drafting ? JSON.stringify(given) : key;
  const [state, setState] = useState<{ choiceKey: string; selection: FooterSelection; openMenu?: PanelMenu }>(() => ({
    choiceKey,
    selection: footerSelection(session, providers),
  }));
  // The list of conversations offers the same as before.
  const openMenu = state.openMenu === 'sessions' ? state.openMenu : undefined;
  const current =
    state.choiceKey === choiceKey ? state : { choiceKey, selection: footerSelection(session, providers), openMenu };
  if (current !== state) setState(current);
  return {
    key,
    selection: current.selection,
    openMenu: current.openMenu,
    select: (selection: FooterSelection) => setState((now) => ({ choiceKey: now.choiceKey, selection })),
    setOpenMenu: (menu?: PanelMenu) => setState((now) => ({ ...now, openMenu: menu })),
  };
}
