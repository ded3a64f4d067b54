// Small XFA forms.
import { toText } from '../engine/file/pdf-syntax'
import { fileOf, stream } from './raw-pdf'

const TEXT = '<ui><textEdit><border><edge/></border></textEdit></ui>'

export function xfaField(name: string, inner = '', ui = TEXT): string {
  const caption = `<caption reserve="70pt"><value><text>${name}</text></value></caption>`
  return `<field name="${name}" w="260pt" h="22pt"><font size="10pt" typeface="Arial"/>${caption}${ui}${inner}</field>`
}

const pageArea = (id: string, orientation: string, h: number) =>
  `<pageArea name="${id}" id="${id}"><contentArea x="36pt" y="36pt" w="540pt" h="${h}pt"/><medium short="612pt" long="792pt" orientation="${orientation}"/></pageArea>`

interface XfaOptions {
  /** What the data's root element holds; without it the form has no datasets packet. */
  data?: string
  /** What the form says of the countries it is for. */
  locales?: string
  /** All packets are one stream. */
  single?: boolean
  /** The entries of an ordinary field. With one, the form doesn't build its own pages. */
  widget?: string
}

/** Its root subform is "form1"; it has the page areas "Upright" and "Wide". */
export function xfaPdf(
  body: string,
  { data, locales, single, widget }: XfaOptions = {}
): Uint8Array {
  const areas = pageArea('Upright', 'portrait', 720) + pageArea('Wide', 'landscape', 540)
  const packets = Object.entries({
    preamble: '<xdp:xdp xmlns:xdp="http://ns.adobe.com/xdp/">',
    template: `<template xmlns="http://www.xfa.org/schema/xfa-template/3.3/"><subform name="form1" layout="tb"><pageSet>${areas}</pageSet>${body}</subform></template>`,
    ...(locales && {
      localeSet: `<localeSet xmlns="http://www.xfa.org/schema/xfa-locale-set/2.7/">${locales}</localeSet>`
    }),
    ...(data !== undefined && {
      datasets: `<xfa:datasets xmlns:xfa="http://www.xfa.org/schema/xfa-data/1.0/"><xfa:data><form1>${data}</form1></xfa:data></xfa:datasets>`
    }),
    postamble: '</xdp:xdp\n>'
  })
  const texts = packets.map(([, xml]) => toText(new TextEncoder().encode(xml)))
  const xfa = single
    ? '5 0 R'
    : `[${packets.map(([name], i) => `(${name}) ${5 + i} 0 R`).join(' ')}]`
  const fields = widget ? '[4 0 R]' : '[]'
  return fileOf([
    `<</Type/Catalog/Pages 2 0 R/NeedsRendering ${!widget}/AcroForm<</Fields${fields}/XFA ${xfa}>>>>`,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Annots${fields}>>`,
    `<</Subtype/Widget/Rect[50 700 250 720]/DA(/Helv 10 Tf 0 g)${widget ?? ''}>>`,
    ...(single ? [texts.join('')] : texts).map(text => stream(text))
  ])
}
