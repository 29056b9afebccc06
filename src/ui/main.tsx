import './kit/styles/index.css'
document.body.append('bare')
