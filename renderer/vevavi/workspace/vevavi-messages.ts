/*
 * Holds the texts of the canvas for its menus, notices, requests to the agent and keyboard
 * descriptions, each under a key with the Chinese wording first and the English second. Code such
 * as `pasteNodes` or `createGroup` asks for a key through `t` and gives the values for the names
 * in double braces. A caller passes the same values whatever the language, so both wordings of a
 * key have to use the same names. Some texts are parts of others: the direction words are worded
 * to stand inside the sentence of `vevaviFlow.moved`, hence their small letters and missing full
 * stops.
 */
import type { MessageFamily } from '../../app/locale/message-family.js';

/**
 * `as const` keeps each key and wording as a literal type, and `satisfies` checks the shape
 * without widening it, so a mistyped key can be caught where it is used. The place in a pair
 * decides the language: swapped wordings would show Chinese to English readers. A colon after a
 * name offers forms to choose from: with a count of 2, `vevavi.importedWithoutFiles` reads "2
 * files are not on this computer". `vevavi.groupTooLarge` gets its limit from `commandLimits`, but
 * `vevavi.pictureTooLarge` has the number written out, so a new limit there means changing both
 * wordings by hand.
 */
export const vevaviMessages = {
  'vevavi.menu.ungroup': ['解散组', 'Ungroup'],
  'vevavi.menu.viewEdit': ['查看与编辑', 'View and edit'],
  'vevavi.menu.reversePrompt': ['反推提示词', 'Derive a prompt'],
  'vevavi.menu.maskEdit': ['蒙版编辑', 'Mask editing'],
  'vevavi.pictureTooLarge': ['每边最多 4096 像素，请先调整尺寸', 'At most 4,096 px on a side. Resize it first'],
  'vevavi.menu.collect': ['存入素材库', 'Add to library'],
  'vevavi.pastedWithout': [
    '以下节点的文件已不存在，其余节点已粘贴：{{titles}}',
    'The files of these cards are gone, the others were pasted: {{titles}}',
  ],
  'vevavi.importedWithout': [
    '以下文件无法读取，其余文件已导入：{{names}}',
    'These files cannot be read, the others were imported: {{names}}',
  ],
  'vevavi.importedWithoutFiles': [
    '画布已导入，其中 {{count}} 个文件不在这台电脑上。',
    'Imported. {{count}} {{count:file is|files are}} not on this computer.',
  ],
  'vevavi.exportedWithout': [
    '画布已导出，不含图片、视频等文件。要一起带走，请复制整个项目目录。',
    'Exported without pictures, films and other files. To take them along, copy the whole Project folder.',
  ],
  // Sent in the name of the user.
  'vevavi.ask.reversePrompt': [
    '分析选中的图片，写出一段英文提示词，要能重现它的主体、构图、镜头、光线、材质和颜色。\n只回复分析和提示词。不要生成、修改或删除任何内容，也不要存入素材库。',
    'Analyze the selected image and write an English generation prompt that reproduces its subject, composition, camera, lighting, materials, and colors.\nReturn only the analysis and prompt. Do not generate, transform, delete, or add anything to the asset library.',
  ],
  // The selection tells the rest: which version that is, and of which card.
  'vevavi.ask.collect': ['把“{{name}}”存入素材库', 'Add “{{name}}” to the library'],
  'vevavi.menu.saveAs': ['另存为', 'Save as'],
  'vevavi.menu.saveMany': ['所选内容另存为', 'Save selected as'],
  'vevavi.menu.revealInFolder': ['在文件夹中显示', 'Reveal in folder'],
  'vevavi.menu.revealMany': ['在文件夹中显示所选内容', 'Reveal selected in folders'],
  'vevavi.menu.moveManyToTrash': ['将所选内容移到回收站', 'Move selected to trash'],
  'vevavi.menu.uploadAssets': ['上传素材', 'Upload assets'],
  'vevavi.menu.createEmptyGroup': ['新建空组', 'New empty group'],
  'vevavi.menu.redo': ['重做', 'Redo'],
  'vevavi.menu.copy': ['复制', 'Copy'],
  'vevavi.menu.copyMany': ['复制所选内容', 'Copy selected'],
  'vevavi.menu.paste': ['粘贴', 'Paste'],
  'vevavi.menu.export': ['导出画布…', 'Export canvas…'],
  'vevavi.menu.import': ['导入画布…', 'Import canvas…'],
  'vevavi.default': ['Vevavi', 'Vevavi'],
  'vevavi.untitled': ['未命名画布', 'Untitled canvas'],
  'vevavi.menuLabel': ['画布菜单', 'Vevavi menu'],
  'vevavi.untitledGroup': ['未命名组', 'Untitled group'],
  'vevavi.groupTooLarge': [
    '一次最多可以把 {{count}} 个节点编成一个组。请减少所选节点，或创建多个组。',
    'A group can be made of up to {{count}} cards. Select fewer, or make several groups.',
  ],
  'vevavi.selectionReference.use': [
    '把选中的 {{count}} 个节点一起作为输入',
    'Use {{count}} selected nodes together as input',
  ],
  'vevavi.unseenUndo': ['生成的内容会保留。可继续撤销。', 'What was generated stays. Undo again to go on.'],
  'vevavi.unseenRedo': [
    '生成的内容一直保留着。可继续重做。',
    'What was generated is still there. Redo again to go on.',
  ],
  'vevavi.unseenLastRedo': ['生成的内容一直保留着。', 'What was generated is still there.'],
  'vevavi.keptAsVersion': [
    '新版本保留在“{{title}}”的版本历史中。',
    'The new version stays in the version history of “{{title}}”.',
  ],
  'vevavi.settingsChanged': ['已更改“{{title}}”的生成设置。', 'The settings of “{{title}}” have changed.'],
  'vevavi.promptChanged': ['已更改“{{title}}”的提示词。', 'The prompt of “{{title}}” has changed.'],
  'vevavi.deletedForGood': ['删除画布无法撤销。', 'Deleting a canvas can’t be undone.'],
  'vevavi.returnedUnseen': ['“{{title}}”已恢复到视图外。', '“{{title}}” is back, out of sight.'],
  'vevavi.removedUnseen': ['已移除视图外的“{{title}}”。', '“{{title}}” was removed, out of sight.'],
  'vevavi.movedUnseen': ['“{{title}}”已在视图外移动。', '“{{title}}” has moved, out of sight.'],
  'vevavi.changedUnseen': ['“{{title}}”已在视图外更改。', '“{{title}}” has changed, out of sight.'],
  'vevavi.madeUnseen': ['“{{title}}”已在视图外生成。', '“{{title}}” is ready, out of sight.'],
  'vevavi.deletedUnseen': [
    '已删除视图外的 {{count}} 个节点，按 ⌘ / Ctrl + Z 可恢复。',
    'Cards deleted out of sight: {{count}}. Press ⌘ / Ctrl + Z to bring them back.',
  ],
  'vevavi.arrivedUnseen': ['视图外有 {{count}} 个新节点。', 'New cards out of sight: {{count}}.'],
  'vevavi.filesSaved': ['已保存 {{count}} 个文件', 'Saved {{count}} files'],
  'vevavi.filesArrive': ['正在复制文件…', 'Copying files…'],
  'vevavi.filesCalledOff': ['已取消复制文件', 'Copying cancelled'],
  'vevaviFlow.nodeDescription': [
    '按 Enter 或空格键选择节点。按 Delete 删除，按 Escape 取消。',
    'Press Enter or Space to select a node. Press Delete to remove it and Escape to cancel.',
  ],
  'vevaviFlow.nodeDescriptionKeyboard': [
    '按 Enter 或空格键选择节点，再用方向键移动。按 Delete 删除，按 Escape 取消。',
    'Press Enter or Space to select a card, then move it with the arrow keys. Press Delete to remove it and Escape to cancel.',
  ],
  'vevaviFlow.edgeDescription': [
    '按 Enter 或空格键选择连线。按 Delete 断开，按 Escape 取消。',
    'Press Enter or Space to select a connection. Press Delete to cut it and Escape to cancel.',
  ],
  'vevaviFlow.moved': [
    '已将所选节点{{direction}}移动。新位置：x {{x}}，y {{y}}。',
    'Moved the selected node {{direction}}. New position: x {{x}}, y {{y}}.',
  ],
  'vevaviFlow.direction.left': ['向左', 'left'],
  'vevaviFlow.direction.right': ['向右', 'right'],
  'vevaviFlow.direction.up': ['向上', 'up'],
  'vevaviFlow.direction.down': ['向下', 'down'],
} as const satisfies MessageFamily;
